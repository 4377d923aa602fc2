import type { ChannelTarget, CliProtocol } from '#shared/records/settings';

interface ChannelSafetyBadge {
  tier: 'external-cli' | 'sandbox-strict';
  badgeLabel: string;
  detail: string;
}

const badge = (tier: ChannelSafetyBadge['tier'], badgeLabel: string, detail: string): ChannelSafetyBadge => ({
  tier,
  badgeLabel,
  detail,
});

/** What the writer should know about the safety of the assistant's channel. */
export function getChannelSafetyBadge(target: ChannelTarget | undefined, protocol?: CliProtocol): ChannelSafetyBadge {
  if (target?.kind !== 'external-cli') {
    return badge(
      'sandbox-strict',
      '内置安全模式 · 正文只读',
      '内置创作引擎仅可辅助阅读正文与编辑大纲设定，不会直接改动正文章节。',
    );
  }
  if (target.cliInstanceId === 'codex' || target.cliInstanceId === 'claude') {
    return badge(
      'external-cli',
      '外部工具协同 · 请留意权限',
      '已为该工具启用正文只读保护；外部工具的能力受本机版本与配置影响，审批操作时请留意权限范围。',
    );
  }
  if (protocol === 'headless-cli') {
    return badge(
      'external-cli',
      '自定义命令行工具 · 请留意权限',
      '当前使用自定义命令行工具独立运行，请确保该工具配置安全且不会误修正文。',
    );
  }
  return badge(
    'external-cli',
    '外部工具协同 · 请留意权限',
    '已开启正文保护，自动拦截对正文目录的改动；外部工具仍可能请求其他操作权限，确认前请核对。',
  );
}
