import type { UpdaterState } from '#shared/records/updater';

type Support = Pick<UpdaterState, 'supportMode' | 'supportReason'>;

/** Whether this copy of the program can replace itself, and if not, why. */
export function supportOf(copy: {
  isPackaged: boolean;
  platform: string;
  /** The packager leaves a file with the address of updates. */
  hasAppUpdateConfig: boolean;
  env: NodeJS.ProcessEnv;
}): Support {
  const { isPackaged, platform, hasAppUpdateConfig, env } = copy;
  if (!isPackaged) {
    const supportReason = '当前为开发态运行，支持检查新版本并打开高速下载通道；打包安装版支持一键应用内更新。';
    return { supportMode: 'dev', supportReason };
  }
  const canReplaceItself = platform === 'win32' || (platform === 'linux' && env.APPIMAGE);
  if (canReplaceItself && hasAppUpdateConfig) return { supportMode: 'native' };
  return { supportMode: 'manual', supportReason: REASONS[platform] ?? OTHER_REASON };
}

const REASONS: Record<string, string> = {
  win32: '当前安装包未包含自动更新配置，请通过官方下载通道或 GitHub Releases 下载新版安装。',
  linux: 'Linux 下仅 AppImage 版本支持应用内直接替换升级；当前安装方式可通过官方下载通道获取新版。',
  darwin: '开源版 macOS 安装包未携带商业代码签名，检测到新版本后将引导下载最新 DMG。',
};
const OTHER_REASON = '当前平台暂不支持应用内自动替换，检测到新版本后可前往下载页获取新版。';
