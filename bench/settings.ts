import { Program } from '../tests/journeys/harness';
import { type Bench, limit, median } from './measure';

const RUNS = 5;

/** The first opening after a start, which also loads the dialog. */
const bench: Bench = async () => {
  const times: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    const program = Program.start();
    try {
      const page = await program.mainPage();
      const button = page.getByTitle('打开创作设置中心');
      await button.waitFor();
      times.push(
        await button.evaluate(async (button: HTMLElement) => {
          const start = performance.now();
          const shown = new Promise<void>((resolve) => {
            const look = () => document.querySelector('.settings-page .state') && resolve();
            new MutationObserver(look).observe(document, { childList: true, subtree: true });
          });
          button.click();
          await shown;
          return performance.now() - start;
        }),
      );
    } finally {
      await program.stop();
    }
  }
  return [{ what: 'open the settings for the first time', ms: median(times), ...limit(100) }];
};

export default bench;
