import { createHash, randomUUID, timingSafeEqual } from 'node:crypto';
import { type FileHandle, mkdir, open, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { DownloadProgress } from '#shared/records/updater';
import { isDiskFull, messageOf } from '../errors';
import { rename } from '../files';
import { unlessAborted } from '../unless-aborted';
import type { Installer } from './releases';
import type { Source } from './sources';
import { fetchWithSafeRedirects, type Network } from './transfer';

/** When the next node is tried instead. Tests are less patient. */
interface Patience {
  connectMs: number;
  /** The speed is the average over so long. */
  speedWindowMs: number;
  minBytesPerSecond: number;
}
const PATIENCE: Patience = { connectMs: 8000, speedWindowMs: 10_000, minBytesPerSecond: 15 * 1024 };

interface DownloadOptions {
  network: Network;
  folder: string;
  signal: AbortSignal;
  onProgress(progress: DownloadProgress): void;
  patience?: Patience;
}

/** Downloads an installer from the first node that delivers exactly what was described, and returns its path. */
export async function downloadInstaller(
  installer: Installer,
  nodes: readonly Source[],
  options: DownloadOptions,
): Promise<string> {
  const { folder, signal } = options;
  await mkdir(folder, { recursive: true });
  // A program that was killed while it downloaded leaves a part of up to half a gigabyte.
  const parts = (await readdir(folder)).filter((name) => name.endsWith('.part'));
  for (const name of parts) await rm(join(folder, name), { force: true }).catch(() => {});
  const failures: string[] = [];
  for (const node of nodes) {
    signal.throwIfAborted();
    try {
      return await downloadFrom(node, installer, options);
    } catch (error) {
      // From the other nodes it would be as large.
      if (isDiskFull(error)) throw new Error(messageOf(error as Error), { cause: error });
      failures.push(`${node.label}: ${error instanceof Error ? error.message : error}`);
    }
  }
  throw new Error(`所有更新下载节点均失败：${failures.join('；')}`);
}

async function downloadFrom(
  { url, label }: Source,
  { file, size, sha512 }: Installer,
  { network, folder, signal, onProgress, patience = PATIENCE }: DownloadOptions,
): Promise<string> {
  const path = join(folder, file);
  const partPath = `${path}.${randomUUID()}.part`;
  // A read that never ends cannot look at the clock, so whoever gives up ends the request itself.
  const attempt = new AbortController();
  const cancel = () => attempt.abort(signal.reason);
  signal.addEventListener('abort', cancel);
  const connecting = setTimeout(
    () => attempt.abort(new Error(`连接 ${label} 超时（>${patience.connectMs}ms）`)),
    patience.connectMs,
  ).unref();
  const speed = new SpeedWindow(patience, (rate) => {
    const kilobytes = Math.round(rate / 1024);
    attempt.abort(new Error(`${label} 下载速率过低（${kilobytes} KB/s），自动切换节点`));
  });
  let part: FileHandle | undefined;
  try {
    // Looking up a name has no end of its own.
    const answer = await unlessAborted(
      fetchWithSafeRedirects(network, url, { label, signal: attempt.signal, allowQuery: true }),
      attempt.signal,
    );
    clearTimeout(connecting);
    if (answer.status < 200 || answer.status > 299) throw new Error(`${label} 返回 HTTP ${answer.status}`);
    const length = Number(answer.headers['content-length']);
    if (length > 0 && length !== size) {
      throw new Error(`${label} 响应体积与权威清单不一致（期望 ${size}，返回 ${length}）`);
    }
    part = await open(partPath, 'wx');
    speed.start();
    const hash = createHash('sha512');
    let received = 0;
    for await (const chunk of answer.body) {
      received += chunk.length;
      speed.add(chunk.length);
      if (received > size) {
        throw new Error(`${label} 传输字节超出权威清单大小（>${size} 字节），已中止并丢弃`);
      }
      hash.update(chunk);
      await part.appendFile(chunk);
      attempt.signal.throwIfAborted();
      const bytesPerSecond = Math.round(speed.rate(received));
      const percent = (received / size) * 100;
      onProgress({ percent, transferred: received, total: size, bytesPerSecond, sourceLabel: label });
    }
    if (received !== size) {
      throw new Error(`${label} 安装包体积不完整（期望 ${size} 字节，实际 ${received} 字节）`);
    }
    if (!timingSafeEqual(hash.digest(), Buffer.from(sha512, 'base64'))) {
      throw new Error(`${label} 下载包 SHA-512 校验失败，已立即销毁临时文件`);
    }
    await part.sync();
    await part.close();
    rename(partPath, path);
    return path;
  } catch (error) {
    throw attempt.signal.aborted ? attempt.signal.reason : error;
  } finally {
    clearTimeout(connecting);
    speed.stop();
    signal.removeEventListener('abort', cancel);
    // Ends the request, which may still be sending.
    attempt.abort();
    await part?.close().catch(() => {});
    await rm(partPath, { force: true }).catch(() => {});
  }
}

/** Measures a transfer, and tells when it was too slow for a whole window. */
class SpeedWindow {
  #bytes = 0;
  #startedAt = 0;
  #bodyAt = 0;
  #timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly patience: Patience,
    private readonly onTooSlow: (bytesPerSecond: number) => void,
  ) {}

  start(): void {
    const { speedWindowMs, minBytesPerSecond } = this.patience;
    this.#startedAt = this.#bodyAt = performance.now();
    const period = Math.min(1000, Math.max(40, Math.floor(speedWindowMs / 4)));
    this.#timer = setInterval(() => {
      const length = performance.now() - this.#startedAt;
      if (length < speedWindowMs) return;
      const rate = (this.#bytes * 1000) / length;
      if (rate < minBytesPerSecond) return this.onTooSlow(rate);
      this.#bytes = 0;
      this.#startedAt = performance.now();
    }, period).unref();
  }

  add(bytes: number): void {
    this.#bytes += bytes;
  }

  /** Bytes for each second, of the current window as soon as it says something. */
  rate(received: number): number {
    const seconds = (since: number) => (performance.now() - since) / 1000;
    const inWindow = seconds(this.#startedAt);
    if (this.#bytes > 0 && inWindow >= 0.25) return this.#bytes / inWindow;
    return received / Math.max(0.001, seconds(this.#bodyAt));
  }

  stop(): void {
    clearInterval(this.#timer);
  }
}
