import { lstatSync } from 'node:fs';

/** How much of one file is read for a hash or a listing. */
export const MAX_SKILL_FILE_READ_BYTES = 256 * 1024;

export const isLink = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;

/** Whether there is a folder at the path that is not a link to one. */
export const isRealFolder = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
