export interface AppInfo {
  appName: string;
  appId: string;
  version: string;
  platform: string;
  arch: string;
  /** The version of the desktop host. */
  hostVersion: string;
  /** The version of the host's script runtime. */
  runtimeVersion: string;
}

/** Asked of a window before it may close; the page acknowledges at once and decides later. */
export interface CloseCheckRequest {
  requestId: string;
  /** "quit" stands for a quit and for the installation of an update. */
  reason: 'close' | 'quit';
}
