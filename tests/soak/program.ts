import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import '../../main/main';

/** The program, which says how much memory it needs when it gets this signal, after a collection of garbage. */
setFlagsFromString('--expose-gc');
const collect: () => void = runInNewContext('gc');
process.on('SIGUSR2', () => {
  collect();
  const { heapUsed, rss } = process.memoryUsage();
  console.log(`needs ${heapUsed} ${rss}`);
});
