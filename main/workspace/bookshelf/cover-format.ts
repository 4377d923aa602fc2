/** An image that can be a cover, told by its bytes alone. */
export interface CoverImageFormat {
  extension: 'png' | 'jpg' | 'webp';
  mimeType: string;
  pixels: number;
}

/** Nothing for bytes that only begin like an image, or claim a size that no cover has. */
export function detectCoverImageFormat(bytes: Buffer): CoverImageFormat | undefined {
  if (bytes.length >= 24 && bytes.subarray(0, 8).equals(PNG_SIGNATURE)) {
    const isHeader = bytes.toString('latin1', 12, 16) === 'IHDR';
    const pixels = isHeader ? pixelsOf(bytes.readUInt32BE(16), bytes.readUInt32BE(20)) : 0;
    return pixels ? { extension: 'png', mimeType: 'image/png', pixels } : undefined;
  }
  if (bytes.length >= 4 && bytes[0] === 0xff && bytes[1] === 0xd8 && bytes[2] === 0xff) {
    const pixels = readJpeg(bytes);
    return pixels ? { extension: 'jpg', mimeType: 'image/jpeg', pixels } : undefined;
  }
  const pixels = readWebp(bytes);
  return pixels ? { extension: 'webp', mimeType: 'image/webp', pixels } : undefined;
}

const PNG_SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');
const MAX_SIDE = 16384;

/** 0 for sides that no cover has. */
const pixelsOf = (width: number, height: number) => (Math.max(width, height) <= MAX_SIDE ? width * height : 0);

/** Walks the segments up to the first frame, which tells the size. */
function readJpeg(bytes: Buffer): number {
  let at = 2;
  while (at + 4 < bytes.length) {
    if (bytes[at] !== 0xff) return 0;
    while (bytes[at] === 0xff) at++;
    const marker = bytes[at++];
    if (marker === undefined || marker === 0xd9 || marker === 0xda) return 0;
    if (marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8)) continue;
    const length = at + 2 <= bytes.length ? bytes.readUInt16BE(at) : 0;
    if (length < 2 || at + length > bytes.length) return 0;
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (isFrame && length >= 7) return pixelsOf(bytes.readUInt16BE(at + 5), bytes.readUInt16BE(at + 3));
    at += length;
  }
  return 0;
}

function readWebp(bytes: Buffer): number {
  if (bytes.length < 20 || bytes.toString('latin1', 0, 4) !== 'RIFF' || bytes.toString('latin1', 8, 12) !== 'WEBP') {
    return 0;
  }
  switch (bytes.toString('latin1', 12, 16)) {
    case 'VP8 ':
      return bytes.length >= 30 ? (bytes.readUInt16LE(26) & 0x3fff) * (bytes.readUInt16LE(28) & 0x3fff) : 0;
    // These two store their sides less one, so that none can be empty.
    case 'VP8L': {
      if (bytes.length < 25 || bytes[20] !== 0x2f) return 0;
      const sides = bytes.readUInt32LE(21);
      return ((sides & 0x3fff) + 1) * (((sides >>> 14) & 0x3fff) + 1);
    }
    case 'VP8X':
      return bytes.length >= 30 ? (bytes.readUIntLE(24, 3) + 1) * (bytes.readUIntLE(27, 3) + 1) : 0;
    default:
      return 0;
  }
}
