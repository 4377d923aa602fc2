import { shorten } from '#shared/text/cut';
import { messageOf } from '../errors';

const NO_RELEASE = /404|no published versions|cannot find latest|latest(-linux)?\.yml/i;
const NO_CONNECTION = [
  /ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|EPROTO|ETIMEDOUT|ENETUNREACH|EHOSTUNREACH|timeout|aborted|socket hang up/i,
  // These come from a packager's updater.
  /ERR_INTERNET_DISCONNECTED|ERR_CONNECTION|fetch failed/i,
];

/** What the writer reads when something failed. */
export function formatUpdaterError(error: unknown): string {
  const message = String(error instanceof Error ? messageOf(error) : error);
  if (NO_RELEASE.test(message)) {
    return '暂未找到对应的自动更新清单（新版可能仍在构建中，请稍后重试或点击前往 GitHub Releases 查看）。';
  }
  if (NO_CONNECTION.some((pattern) => pattern.test(message))) {
    return '无法连接 GitHub 或加速更新服务器，请检查网络或切换更新源后重试。';
  }
  return shorten(message.replace(/\s+/g, ' ').trim(), 241) || '检查更新失败，请稍后重试。';
}
