import type { CliProtocol, CustomCliConfig, HarnessId, ReasoningEffortLevel } from './settings';

/** One agent command-line tool, preset or the user's own. */
export interface CliInstance {
  id: string;
  name: string;
  description: string;
  source: 'preset' | 'custom';
  protocol: CliProtocol;
  command: string;
  /** Null when no executable was found. */
  commandPath: string | null;
  available: boolean;
  supportsExpansion: boolean;
  customConfig?: CustomCliConfig;
  probe: CliProbeResult;
}

export interface CliProbeResult {
  cliId: string;
  status: 'ready' | 'not_installed' | 'auth_required' | 'error';
  available: boolean;
  models: CliModelOption[];
  defaultModelId?: string;
  version?: string;
  commandPath: string | null;
  message: string;
  /** What the user must run to log in. */
  authHint?: string;
  /** ISO 8601; absent until the tool itself was asked. */
  probedAt?: string;
}

export interface CliModelOption {
  id: string;
  name: string;
  description?: string;
  supportedEfforts?: ReasoningEffortLevel[];
  defaultEffort?: ReasoningEffortLevel;
  isDefault?: boolean;
  source?: 'probed' | 'custom';
}

export interface HarnessInfo {
  id: Exclude<HarnessId, 'auto'>;
  name: string;
  available: boolean;
  commandPath: string | null;
  source: 'builtin-engine' | 'system';
  description: string;
  supportsAcp: boolean;
}

export interface HarnessOverview {
  selectedHarness: HarnessId;
  /** The one in force: the built-in engine where the selected one is not to be had. */
  resolvedHarness: Exclude<HarnessId, 'auto'>;
  harnesses: HarnessInfo[];
}
