/** How long (ms) the processor has worked for this test file. A clock would also count the waits of a busy machine. */
export function cpuTime(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1000;
}
