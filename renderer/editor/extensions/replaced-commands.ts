import { standardKeymap } from '@codemirror/commands';
import type { Command, KeyBinding } from '@codemirror/view';

/** Binds our commands to the keys of the CodeMirror commands that they take the place of, on every system. */
export const replacing = (commands: Map<unknown, Command>): KeyBinding[] =>
  standardKeymap
    .map(({ key, mac, run, shift }) => ({ key, mac, run: commands.get(run), shift: commands.get(shift) }))
    .filter(({ run, shift }) => run || shift);
