import { lstatSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../attempt';
import { atomicWriteFile, readStart } from '../files';

const MAX_STORED_PROFILE_BYTES = 32_768;

/** The usage guides of the connectors, one Markdown file each. Links are neither followed nor replaced. */
export class GuidesFolder {
  constructor(private readonly path: string) {}

  /** Empty when there is none, or when it is anything but a plain file. */
  read(id: string): string {
    const isPlain = found(this.path)?.isDirectory() && found(this.#fileOf(id))?.isFile();
    return (isPlain && attempt(() => readStart(this.#fileOf(id), MAX_STORED_PROFILE_BYTES).toString())) || '';
  }

  /** Returns the text as stored, without its last line feed. */
  write(id: string, content: string): string {
    mkdirSync(join(this.path, '..'), { recursive: true });
    if (!found(this.path)) mkdirSync(this.path);
    if (!found(this.path)?.isDirectory()) throw new Error('知识库指南目录安全校验失败（不允许符号链接）');
    if (found(this.#fileOf(id))?.isSymbolicLink()) throw new Error('目标调用指南文件为符号链接，已拒绝写入');
    const bytes = Buffer.from(content);
    const isLong = bytes.length > MAX_STORED_PROFILE_BYTES;
    const text = isLong ? bytes.toString('utf8', 0, MAX_STORED_PROFILE_BYTES).trimEnd() : content;
    atomicWriteFile(this.#fileOf(id), text && `${text}\n`);
    return text;
  }

  delete(id: string): void {
    if (!found(this.#fileOf(id))?.isSymbolicLink()) attempt(() => rmSync(this.#fileOf(id), { force: true }));
  }

  readonly #fileOf = (id: string) => join(this.path, `${id}.md`);
}

const found = (path: string) => lstatSync(path, { throwIfNoEntry: false });
