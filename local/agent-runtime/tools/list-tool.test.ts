/*
 * Runs the listing tool on a real temporary folder and compares the whole text it returns. The
 * folder is built once, before all cases, and they share it, so a case must not change it.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { ToolCallContext } from './agent-tool';
import { listTool } from './list-tool';

let folder = '';

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'list-tool-'));
  await mkdir(join(folder, 'src/built'), { recursive: true });
  await mkdir(join(folder, '.git'));
  // Ignores the folder `built` and all logs but one, so `src/kept.log` has to show up in glob
  // results while `src/lost.log` and `src/built/c.ts` must not.
  await writeFile(join(folder, '.gitignore'), 'built\n*.log\n!kept.log\n');
  // One name contains a line break, which would come out as two files if the search results were
  // split at line ends.
  for (const path of [
    'z.ts',
    'src/a.ts',
    'src/ü\n.ts',
    'src/b.md',
    'src/kept.log',
    'src/lost.log',
    'src/built/c.ts',
    '.git/d.ts',
  ]) {
    await writeFile(join(folder, path), '');
  }
});
afterAll(() => rm(folder, { recursive: true, force: true }));

it.each([
  [{}, '.gitignore\nsrc/\nz.ts'],
  [{ limit: 1 }, '.gitignore\n[2 more]'],
  [{ glob: '*.ts' }, 'src/a.ts\nsrc/ü\n.ts\nz.ts'],
  [{ glob: '**/*', path: 'src', limit: 2 }, 'src/a.ts\nsrc/b.md\n[2 more]'],
  [{ glob: 'src/**' }, 'src/a.ts\nsrc/b.md\nsrc/kept.log\nsrc/ü\n.ts'],
  [{ glob: 'src/*.md' }, 'src/b.md'],
  [{ glob: 's*/**' }, 'src/a.ts\nsrc/b.md\nsrc/kept.log\nsrc/ü\n.ts'],
  [{ glob: './src/{a,z}.ts' }, 'src/a.ts'],
  [{ glob: '!*.ts' }, '.gitignore\nsrc/b.md\nsrc/kept.log'],
  [{ glob: '*.none' }, 'No files match.'],
])(
  'list_files with the arguments %j returns the matching files that git does not ignore',
  async (input, text) => {
    // A signal made from no others never aborts.
    const use = { folder, signal: AbortSignal.any([]) } as unknown as ToolCallContext;
    expect((await listTool.run(input, use)).text).toBe(text);
  },
);
