/** An image that can be a cover, told by its bytes alone. */
export interface CoverImageFormat {
  extension: 'png' | 'jpg' | 'webp';
  mimeType: string;
}

/** Nothing for bytes that only begin like an image, or claim a size that no cover has. */
export function detectCoverImageFormat(bytes: Buffer): CoverImageFormat | undefined {
  if (bytes.length >= 24 && bytes.subarray(0, 8).equals(PNG_SIGNATURE)) {
    const isHeader = bytes.toString('latin1', 12, 16) === 'IHDR';
    return isHeader && isSize(bytes.readUInt32BE(16), bytes.readUInt32BE(20)) ? PNG : undefined;
  }
  if (bytes.length >= 4 && bytes[0] === 0xff && bytes[1] === 0xd8 && bytes[2] === 0xff) {
    return isJpeg(bytes) ? JPEG : undefined;
  }
  return isWebp(bytes) ? WEBP : undefined;
}

const PNG: CoverImageFormat = { extension: 'png', mimeType: 'image/png' };
const JPEG: CoverImageFormat = { extension: 'jpg', mimeType: 'image/jpeg' };
const WEBP: CoverImageFormat = { extension: 'webp', mimeType: 'image/webp' };

const PNG_SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');
const MAX_SIDE = 16384;

const isSize = (width: number, height: number) => width >= 1 && width <= MAX_SIDE && height >= 1 && height <= MAX_SIDE;

/** Walks the segments up to the first frame, which tells the size. */
function isJpeg(bytes: Buffer): boolean {
  let at = 2;
  while (at + 4 < bytes.length) {
    if (bytes[at] !== 0xff) return false;
    while (bytes[at] === 0xff) at++;
    const marker = bytes[at++];
    if (marker === undefined || marker === 0xd9 || marker === 0xda) return false;
    if (marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8)) continue;
    const length = at + 2 <= bytes.length ? bytes.readUInt16BE(at) : 0;
    if (length < 2 || at + length > bytes.length) return false;
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (isFrame && length >= 7) return isSize(bytes.readUInt16BE(at + 5), bytes.readUInt16BE(at + 3));
    at += length;
  }
  return false;
}

function isWebp(bytes: Buffer): boolean {
  if (bytes.length < 20 || bytes.toString('latin1', 0, 4) !== 'RIFF' || bytes.toString('latin1', 8, 12) !== 'WEBP') {
    return false;
  }
  switch (bytes.toString('latin1', 12, 16)) {
    case 'VP8 ':
      return bytes.length >= 30 && (bytes.readUInt16LE(26) & 0x3fff) > 0 && (bytes.readUInt16LE(28) & 0x3fff) > 0;
    // These two store their sides less one, so that none can be empty.
    case 'VP8L':
      return bytes.length >= 25 && bytes[20] === 0x2f;
    case 'VP8X':
      return bytes.length >= 30;
    default:
      return false;
  }
}
