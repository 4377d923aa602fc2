import { useEffect, useState } from 'react';
import { flushSync } from 'react-dom';

const waiting: (() => void)[] = [];

/** Shows the newest ones first, and stops whenever the page has something else to do. */
function work(deadline: IdleDeadline): void {
  while (waiting.length > 0 && deadline.timeRemaining() > 4) flushSync(waiting.pop()!);
  if (waiting.length > 0) requestIdleCallback(work);
}

/** False until the page has time for it, unless it is wanted at once. Then it stays true. */
export function useLater(isWantedAtOnce: boolean): boolean {
  const [isDue, setDue] = useState(isWantedAtOnce);
  useEffect(() => {
    if (isDue) return;
    const show = () => setDue(true);
    if (waiting.push(show) === 1) requestIdleCallback(work);
    return () => {
      const at = waiting.indexOf(show);
      if (at >= 0) waiting.splice(at, 1);
    };
  }, [isDue]);
  return isDue;
}
