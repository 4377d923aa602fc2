// biome-ignore lint/suspicious/noExplicitAny: any function describes a call; its own types are kept.
type AnyCall = (...args: any[]) => unknown;

declare const types: unique symbol;

/**
 * One operation that pages may ask of the back end: how the page calls it, who may call it
 * and what travels. Most operations have one argument and it travels as it is; `pack` is for the others.
 */
export interface Operation<Call extends AnyCall = AnyCall, Sent = unknown, Told = unknown> {
  readonly caller: 'any' | 'main';
  readonly pack?: (...args: Parameters<Call>) => Sent;
  /** For an answer of megabytes: made once for each page, it asks for what the page lacks and answers the whole. */
  readonly gather?: (ask: AnyCall) => AnyCall;
  readonly [types]?: { call: Call; sent: Sent; told: Told };
}

export type CallOf<O> = O extends Operation<infer Call, infer _S, infer _T> ? Call : never;
export type SentBy<O> = O extends Operation<infer _C, infer Sent, infer _T> ? Sent : never;
/** What the back end answers; the page's call may make more of it. */
export type ToldBy<O> = O extends Operation<infer _C, infer _S, infer Told> ? Told : never;

/** Any top-level page of the application may call it, within the scope its window is bound to. */
export const anyWindow = <Call extends AnyCall, Sent = Parameters<Call>[0]>(
  pack?: (...args: Parameters<Call>) => Sent,
): Operation<Call, Sent, Awaited<ReturnType<Call>>> => ({ caller: 'any', pack });

/** Refused for every pop-out. */
export const mainWindow = <Call extends AnyCall, Sent = Parameters<Call>[0]>(
  pack?: (...args: Parameters<Call>) => Sent,
): Operation<Call, Sent, Awaited<ReturnType<Call>>> => ({ caller: 'main', pack });

/** A path alone, or with the workspace root that the page believes open. */
export type PathRequest = string | { relPath: string; workspaceRoot: string };

export const withRoot = (relPath: string, workspaceRoot?: string): PathRequest =>
  workspaceRoot ? { relPath, workspaceRoot } : relPath;

/** What `withRoot` has packed; a path that is none at all is left for the checks of paths to refuse. */
export const readPathRequest = (request: PathRequest): { relPath: string; workspaceRoot?: string } =>
  typeof request === 'object' && request ? request : { relPath: request };
