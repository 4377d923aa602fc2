import { resolve } from 'node:path';
import { defineConfig } from 'vitest/config';

/** Journeys through the built program in real windows; each file has a program of its own. */
export default defineConfig({
  test: {
    root: resolve(import.meta.dirname, '../..'),
    include: ['tests/journeys/**/*.test.ts'],
    testTimeout: 60_000,
    hookTimeout: 60_000,
    // Waiting is cheap; a machine that does other things too must not fail a journey.
    expect: { poll: { timeout: 10_000 } },
    // A window that the system held up once is no fault of the program; a fault shows again.
    retry: process.env.CI ? 1 : 0,
    maxWorkers: 3,
  },
});
