import type { Program } from '../journeys/harness';

export type Dice = (n: number) => number;

/** Something that goes on in the program's windows while the assistant writes. */
export interface Sideshow {
  /** Goes on until the program is killed, which may reject it. The book is open in the main window. */
  run(program: Program, roll: Dice): Promise<void>;
  /** Returns what the crash has broken. The program runs again, and the book is open with its drafts restored. */
  check(program: Program, crashedAt: number): Promise<string[]>;
}
