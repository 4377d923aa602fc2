import { resolve } from 'node:path';
import { rolldown } from 'rolldown';

/** Bundles a file of this project as a script for a page, where its exports are in `bare`. */
export async function bundle(file: string): Promise<string> {
  const build = await rolldown({
    input: resolve(import.meta.dirname, '../..', file),
    platform: 'browser',
    transform: { define: { 'process.env.NODE_ENV': '"production"' } },
  });
  const { output } = await build.generate({ format: 'iife', name: 'bare' });
  await build.close();
  return output[0].code;
}
