const NO_SUMMARY = '点击「查看详情」浏览完整更新说明。';
const MAX_CHARS = 96;

/** The first line of the release notes that says something, without its marks. */
export function extractReleaseSummaryLine(notes: string | undefined): string {
  const lines = (notes ?? '')
    .split(/\r?\n/)
    .map((line) =>
      line
        .replace(/^#{1,6}\s*/, '')
        .replace(/^[-*+]\s+/, '')
        .replace(/^\d+\.\s+/, '')
        .replace(/\[([^\]]+)\]\([^)]+\)/g, '$1')
        .replace(/[*_`~]/g, '')
        .trim(),
    )
    .filter((line) => line && !/^[>|]/.test(line));
  const line = lines.find((each) => each.length >= 4) ?? lines[0] ?? NO_SUMMARY;
  return line.length > MAX_CHARS ? `${line.slice(0, MAX_CHARS)}…` : line;
}
