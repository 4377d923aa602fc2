/** What the two scripts of a page pass through the port between their worlds. */
export type ToIsolated =
  | { kind: 'request'; id: number; channel: string; sent: unknown }
  | { kind: 'path'; id: number; file: unknown }
  | { kind: 'new-window'; address: string };

/** The event by which the isolated script hands the page's script its port, before the page's own code runs. */
export const PORT_EVENT = 'quilvane-port';
