import { isPlainObject, trimmedText } from '#shared/values';
import { cleanVersion } from './versions';

const MAX_RELEASE_NOTES_CHARS = 12_000;
const HTML_RE = /<(p|br|ul|ol|li|h[1-6]|div|a|strong|em|code)\b/i;
const ENTITIES = { '&nbsp;': ' ', '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"', '&#39;': "'" };

/** Makes Markdown of the notes of a release, which may come as HTML, or as a list with one entry for each version. */
export function normalizeReleaseNotes(raw: unknown): string | undefined {
  const pieces = typeof raw === 'string' ? [cleanReleaseNoteString(raw)] : Array.isArray(raw) ? raw.map(readEntry) : [];
  const notes = pieces.filter(Boolean).join('\n\n');
  if (notes.length > MAX_RELEASE_NOTES_CHARS) return `${notes.slice(0, MAX_RELEASE_NOTES_CHARS)}…`;
  return notes || undefined;
}

function readEntry(entry: unknown): string {
  const note = isPlainObject(entry) && typeof entry.note === 'string' ? cleanReleaseNoteString(entry.note) : '';
  const version = isPlainObject(entry) && trimmedText(entry.version);
  return note && version ? `### v${cleanVersion(version)}\n${note}` : note;
}

function cleanReleaseNoteString(raw: string): string {
  const text = HTML_RE.test(raw) ? textOfHtml(raw) : raw;
  return text
    .replace(/\r\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

/** A tag ends before the next "<": searching on for its end would take minutes where a mirror sends tags without one. */
function textOfHtml(html: string): string {
  const text = html
    .replace(/<br\s*\/?>/gi, '\n')
    .replace(/<\/(p|div|h[1-6]|ul|ol)>/gi, '\n\n')
    .replace(/<li(\s[^<>]*)?>/gi, '- ')
    .replace(/<\/li>/gi, '\n')
    .replace(/<[^<>]+>/g, '');
  return Object.entries(ENTITIES).reduce(
    (decoded, [entity, character]) => decoded.replaceAll(new RegExp(entity, 'gi'), character),
    text,
  );
}
