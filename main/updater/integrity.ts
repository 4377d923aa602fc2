/*
 * Checks a file on disk against the size and SHA-512 digest it is expected to have. The digest is
 * decoded first, then the sizes are compared, and the contents are hashed last, so a malformed
 * digest or a wrong size ends the check before the whole file is read.
 */
import { createHash, timingSafeEqual } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { MAX_UPDATE_INSTALLER_BYTES } from './release-metadata';

export function decodeValidSha512Base64(raw: string | undefined): Buffer {
  const text = raw?.trim();
  if (!text) throw new Error('缺少权威清单提供的 SHA-512 校验摘要，已拒绝下载未核验安装包。');
  const digest = Buffer.from(text, 'base64');
  if (digest.length !== 64) throw new Error('权威清单提供的 SHA-512 摘要格式无效，已拒绝下载。');
  return digest;
}

/**
 * timingSafeEqual throws on buffers of different lengths, so the lengths are compared first.
 */
export const isSameDigest = (a: Buffer, b: Buffer) => a.length === b.length && timingSafeEqual(a, b);

/** Throws unless the file is the one that the authoritative source described. */
export async function verifyFileIntegrity(
  filePath: string,
  expectedSize: number,
  expectedSha512: string,
): Promise<void> {
  const expected = decodeValidSha512Base64(expectedSha512);
  if (!Number.isSafeInteger(expectedSize) || expectedSize <= 0) {
    throw new Error('缺少有效的期望文件体积，无法校验安装包。');
  }
  const { size } = await stat(filePath);
  if (expectedSize > MAX_UPDATE_INSTALLER_BYTES) throw new Error('安装包期望体积超过安全上限，已拒绝校验。');
  if (size !== expectedSize) {
    throw new Error(`安装包体积不匹配（期望 ${expectedSize} 字节，实际 ${size} 字节）。`);
  }
  const hash = createHash('sha512');
  // Hashing chunk by chunk keeps a large installer from being held in memory whole.
  for await (const chunk of createReadStream(filePath)) hash.update(chunk);
  if (!isSameDigest(hash.digest(), expected)) {
    throw new Error('安装包 SHA-512 校验不匹配，文件可能已被损坏或篡改。');
  }
}
