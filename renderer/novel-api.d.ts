import type { NovelApi } from '#shared/bridge';

declare global {
  interface Window {
    /** Put there by the host before the page's own code runs. */
    readonly novelApi: NovelApi;
  }
}
