import { formatLocalTimestamp } from '#shared/text/creation-log';

/** The writer's date and time, as in 2025-03-07 09:05, also when a laptop has travelled with the program running. */
export function localTimestamp(): string {
  // Node asks for the computer's time zone when it starts, and once more whenever this variable is touched.
  if (!process.env.TZ) delete process.env.TZ;
  return formatLocalTimestamp();
}
