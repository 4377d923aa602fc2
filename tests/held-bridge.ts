import { createNovelApi } from '../bridge/novel-api';
import type { Answer, Channel, Sent } from '../shared/bridge';
import type { PushedEvents } from '../shared/events';
import { type IpcResult, succeeded } from '../shared/ipc';
import '../renderer/state/bridge';

type Back = { [C in Channel]?: (sent: Sent<C>) => Answer<C> };

/**
 * The back end as the stores of a window meet it at its worst: each request waits until the
 * test answers it, in any order. Requests that `back` handles are answered at once.
 */
export class HeldBridge {
  #waiting: { channel: Channel; sent: unknown; settle: (result: IpcResult<unknown>) => void }[] = [];
  readonly #listeners = new Map<string, Set<(payload: never) => void>>();

  constructor(
    readonly back: Back = {},
    platform = 'linux',
  ) {
    globalThis.novelApi = createNovelApi({
      platform,
      request: (name, sent) => {
        const channel = name as Channel;
        const handle = this.back[channel] as ((sent: unknown) => unknown) | undefined;
        if (handle) return Promise.resolve(succeeded(handle(sent)));
        return new Promise((settle) => this.#waiting.push({ channel, sent, settle }));
      },
      subscribe: (channel, listener) => {
        const listeners = this.#listeners.get(channel) ?? new Set();
        this.#listeners.set(channel, listeners.add(listener));
        return () => listeners.delete(listener);
      },
      pathForFile: async () => '',
    });
  }

  /** What was sent with the requests that still wait, oldest first. */
  waiting<C extends Channel>(channel: C): Sent<C>[] {
    return this.#waiting.filter((request) => request.channel === channel).map(({ sent }) => sent as Sent<C>);
  }

  /** Answers the oldest waiting request of the channel, or the one at `index`. */
  answer<C extends Channel>(channel: C, data: Answer<C>, index = 0): Promise<void> {
    return this.#settle(channel, succeeded(data), index);
  }

  refuse(channel: Channel, error: string, index = 0): Promise<void> {
    return this.#settle(channel, { ok: false, error }, index);
  }

  push<E extends keyof PushedEvents>(channel: E, payload: PushedEvents[E]): Promise<void> {
    for (const listener of this.#listeners.get(channel) ?? []) listener(payload as never);
    return allSettled();
  }

  #settle(channel: Channel, result: IpcResult<unknown>, index: number): Promise<void> {
    const request = this.#waiting.filter((waiting) => waiting.channel === channel)[index];
    if (!request) throw new Error(`nobody waits for ${channel}`);
    this.#waiting = this.#waiting.filter((waiting) => waiting !== request);
    request.settle(result);
    return allSettled();
  }
}

/** Resolves when everything that was ready to run has run. */
const allSettled = () => new Promise<void>((resolve) => setImmediate(resolve));
