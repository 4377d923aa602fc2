import { createHash, randomUUID } from 'node:crypto';
import { type FileHandle, mkdir, open, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { UpdateChannelMode } from '#shared/records/settings';
import type { DownloadProgress, UpdaterState } from '#shared/records/updater';
import { sanitizeCustomUpdateUrl } from '../settings';
import type { EmitState, VerifiedAsset } from './check';
import { decodeValidSha512Base64, isSameDigest } from './integrity';
import { isInstallerSize, isSafeArtifactFilename } from './release-metadata';
import { buildAssetDownloadCandidates, type DownloadNode, type SourcePreferences } from './sources';
import { fetchWithSafeRedirects, type Network } from './transfer';
import { formatUpdaterError } from './versions';

const PROGRESS_THROTTLE_MS = 100;
/** Windows are told of progress no more often. */
const PROGRESS_EMIT_INTERVAL_MS = 120;

/** When the next node is tried instead. Tests are less patient. */
interface Patience {
  connectMs: number;
  /** The speed is the average over so long. */
  speedWindowMs: number;
  minBytesPerSecond: number;
}
const PATIENCE: Patience = { connectMs: 8000, speedWindowMs: 10_000, minBytesPerSecond: 15 * 1024 };

interface DownloadRequest {
  network: Network;
  destDir: string;
  fileName: string;
  expectedSize: number;
  expectedSha512: string;
  signal: AbortSignal;
  onProgress?(progress: DownloadProgress): void;
  patience?: Patience;
}

/** Downloads an installer from the first node that delivers exactly what was described. */
export async function downloadVerifiedAsset(
  candidates: readonly DownloadNode[],
  request: DownloadRequest,
): Promise<{ filePath: string; sourceLabel: string }> {
  const { fileName, expectedSize, expectedSha512, destDir, signal } = request;
  if (!isSafeArtifactFilename(fileName)) throw new Error(`非法更新包文件名：${fileName}`);
  if (!isInstallerSize(expectedSize)) throw new Error('权威清单提供的文件体积无效或超出安全上限，已拒绝下载。');
  const expected = decodeValidSha512Base64(expectedSha512);
  if (candidates.length === 0) throw new Error('没有可用的更新下载节点。');
  await mkdir(destDir, { recursive: true });
  // A program that was killed while it downloaded leaves a part of up to half a gigabyte.
  const parts = (await readdir(destDir)).filter((name) => name.endsWith('.part'));
  for (const name of parts) await rm(join(destDir, name), { force: true }).catch(() => {});
  const failures: string[] = [];
  for (const node of candidates) {
    if (signal.aborted) throw new Error('下载已取消');
    try {
      return { filePath: await downloadFromSingleCandidate(node, request, expected), sourceLabel: node.label };
    } catch (error) {
      if (signal.aborted) throw error;
      failures.push(`${node.label}: ${error instanceof Error ? error.message : error}`);
    }
  }
  throw new Error(`所有更新下载节点均失败：${failures.join('；')}`);
}

async function downloadFromSingleCandidate(
  { url, label }: DownloadNode,
  { network, destDir, fileName, expectedSize, signal, onProgress, patience = PATIENCE }: DownloadRequest,
  expected: Buffer,
): Promise<string> {
  const address = sanitizeCustomUpdateUrl(url);
  if (!address) throw new Error('下载节点 URL 为空');
  const finalPath = join(destDir, fileName.trim());
  const partPath = `${finalPath}.${randomUUID()}.part`;
  // A read that never ends cannot look at the clock, so whoever gives up ends the request itself.
  const attempt = new AbortController();
  const cancel = () => attempt.abort(new Error('下载已取消'));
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
    if (signal.aborted) cancel();
    attempt.signal.throwIfAborted();
    const options = { signal: attempt.signal, fieldLabel: label, allowQueryOnRedirect: true };
    const answer = await fetchWithSafeRedirects(network, address, options);
    clearTimeout(connecting);
    try {
      if (answer.status < 200 || answer.status > 299) throw new Error(`${label} 返回 HTTP ${answer.status}`);
      const length = Number(answer.headers['content-length']);
      if (length > 0 && length !== expectedSize) {
        throw new Error(`${label} 响应体积与权威清单不一致（期望 ${expectedSize}，返回 ${length}）`);
      }
      part = await open(partPath, 'wx');
      speed.start();
      const hash = createHash('sha512');
      let received = 0;
      let reportedAt = 0;
      for await (const chunk of answer.body) {
        attempt.signal.throwIfAborted();
        received += chunk.length;
        speed.add(chunk.length);
        if (received > expectedSize) {
          throw new Error(`${label} 传输字节超出权威清单大小（>${expectedSize} 字节），已中止并丢弃`);
        }
        hash.update(chunk);
        await part.appendFile(chunk);
        if (received < expectedSize && performance.now() - reportedAt < PROGRESS_THROTTLE_MS) continue;
        reportedAt = performance.now();
        const percent = Math.min(100, (received / expectedSize) * 100);
        const bytesPerSecond = Math.round(speed.rate(received));
        onProgress?.({ percent, transferred: received, total: expectedSize, bytesPerSecond, sourceLabel: label });
      }
      attempt.signal.throwIfAborted();
      await part.sync();
      await part.close();
      part = undefined;
      if (received !== expectedSize) {
        throw new Error(`${label} 安装包体积不完整（期望 ${expectedSize} 字节，实际 ${received} 字节）`);
      }
      if (!isSameDigest(hash.digest(), expected)) {
        throw new Error(`${label} 下载包 SHA-512 校验失败，已立即销毁临时文件`);
      }
    } finally {
      answer.discard();
    }
    await rename(partPath, finalPath);
    return finalPath;
  } catch (error) {
    throw attempt.signal.aborted ? attempt.signal.reason : error;
  } finally {
    clearTimeout(connecting);
    speed.stop();
    signal.removeEventListener('abort', cancel);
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

/** Downloads the installer of the version that was found, and tells how it goes as changes of the state. */
export async function runVerifiedDownloadFlow(download: {
  network: Network;
  asset: VerifiedAsset;
  prefs: SourcePreferences;
  channelMode: UpdateChannelMode;
  userDataDir: string;
  signal: AbortSignal;
  /** Whether the writer has chosen other sources meanwhile. */
  isStale(): boolean;
  getState(): UpdaterState;
  emitState: EmitState;
  setVerifiedInstallerPath(path: string | null): void;
}): Promise<UpdaterState> {
  const { network, asset, prefs, channelMode, signal, isStale, getState, emitState } = download;
  const { file: fileName, version, size, sha512 } = asset;
  const candidates = buildAssetDownloadCandidates({ prefs, fileName, version });
  const [first] = candidates;
  if (!first) {
    const errorMessage = '当前更新源策略下没有可用的下载节点，请检查官网源设置。';
    return emitState({ status: 'error', channelMode, errorMessage });
  }
  const progress = (percent: number, sourceLabel: string): Partial<UpdaterState> => ({
    channelMode,
    activeSourceLabel: sourceLabel,
    downloadProgress: {
      percent,
      transferred: (size * percent) / 100,
      total: size,
      bytesPerSecond: 0,
      sourceLabel,
    },
    errorMessage: undefined,
  });
  emitState({ status: 'downloading', ...progress(0, first.label) });
  let toldAt = 0;
  const onProgress = (downloadProgress: DownloadProgress) => {
    const { percent, sourceLabel: activeSourceLabel } = downloadProgress;
    const isBetween = percent > 0 && percent < 100;
    if (isStale() || (isBetween && performance.now() - toldAt < PROGRESS_EMIT_INTERVAL_MS)) return;
    toldAt = performance.now();
    emitState({ status: 'downloading', activeSourceLabel, downloadProgress, errorMessage: undefined });
  };
  try {
    const { filePath, sourceLabel } = await downloadVerifiedAsset(candidates, {
      network,
      destDir: join(download.userDataDir, 'pending-updates'),
      fileName,
      expectedSize: size,
      expectedSha512: sha512,
      signal,
      onProgress,
    });
    if (isStale()) {
      await rm(filePath, { force: true }).catch(() => {});
      return getState();
    }
    download.setVerifiedInstallerPath(filePath);
    return emitState({ status: 'downloaded', ...progress(100, sourceLabel) });
  } catch (error) {
    if (isStale()) return getState();
    download.setVerifiedInstallerPath(null);
    return emitState({ status: 'error', channelMode, errorMessage: formatUpdaterError(error) });
  }
}
