/*
 * Runs the search tool on real files with the real ripgrep program and compares the text that an
 * agent would get. The same files are created in a Git repository and in a plain folder, and the
 * tests run in both, because ignore rules must have the same effect without a repository. Some
 * tests add files that stay until the end, so their order matters.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import type { ToolCallContext } from './agent-tool';
import { searchTool } from './search-tool';

/**
 * Stays empty until `beforeAll` has run. The body of `describe.each` is evaluated before that, so
 * paths are joined only inside functions.
 */
let base = '';

async function fill(folder: string): Promise<void> {
  // Also creates `folder` itself, without which the next `mkdir` would fail, because it isn't
  // recursive.
  await mkdir(join(folder, 'src/[id]'), { recursive: true });
  await mkdir(join(folder, 'notes'));
  await writeFile(join(folder, 'notes/größe ✓.txt'), 'Größe\n');
  await writeFile(
    join(folder, 'notes/long.txt'),
    `${'x'.repeat(99_999)} haystack ${'y'.repeat(9_999)}`,
  );
  await writeFile(join(folder, '.gitignore'), 'built\n');
  // Contains "needle" too, so it would appear in the results if the ignore rule had no effect.
  await writeFile(join(folder, 'built'), 'needle\n');
  await writeFile(join(folder, 'src/a.ts'), 'one\r\nNeedle (1)\r\n');
  await writeFile(join(folder, 'src/[id]/b.ts'), 'needle 2\n');
  await writeFile(join(folder, 'notes.md'), 'needle 3\n');
  await symlink(join(base, 'outside'), join(folder, 'link'));
}

beforeAll(async () => {
  base = await realpath(await mkdtemp(join(tmpdir(), 'search-tool-')));
  await mkdir(join(base, 'outside'));
  await writeFile(join(base, 'outside/secret.txt'), 'needle outside\n');
  await fill(join(base, 'plain'));
  await fill(join(base, 'repository'));
  execFileSync('git', ['init', '-q'], { cwd: join(base, 'repository') });
});
afterAll(() => rm(base, { recursive: true, force: true }));

describe.each(['repository', 'plain'])('search_code in the folder “%s”', (folder) => {
  const search = async (input: Record<string, unknown>) => {
    const use = {
      folder: join(base, folder),
      signal: new AbortController().signal,
    } as ToolCallContext;
    // Sorting makes the result independent of the order in which the tool lists files. A match
    // across two lines becomes two entries: for 'ONE\nneedle', `Needle (1)` comes first because
    // "N" sorts before "s".
    return (await searchTool.run(input, use)).text.split('\n').sort();
  };

  it.each([
    [
      { query: 'needle' },
      ['notes.md:1:needle 3', 'src/[id]/b.ts:1:needle 2', 'src/a.ts:2:Needle (1)'],
    ],
    [{ query: 'needle', case_sensitive: true, path: 'src' }, ['src/[id]/b.ts:1:needle 2']],
    [{ query: 'needle', path: 'src/[id]', path_glob: '*.ts' }, ['src/[id]/b.ts:1:needle 2']],
    [{ query: 'needle', path_glob: '**/*.md' }, ['notes.md:1:needle 3']],
    [{ query: 'e \\([0-9]\\)', regex: true }, ['src/a.ts:2:Needle (1)']],
    [{ query: '(?<=on)e$', regex: true }, ['src/a.ts:1:one']],
    [{ query: 'ONE\nneedle' }, ['Needle (1)', 'src/a.ts:1:one']],
    [{ query: 'größe' }, ['notes/größe ✓.txt:1:Größe']],
    [{ query: '--pre=touch x' }, ['No matches.']],
  ])('finds the right lines for %j', async (input, hits) => {
    expect(await search(input)).toEqual(hits);
  });

  it('shows the part of a long line that contains the match', async () => {
    const [hit] = await search({ query: 'haystack' });
    // The match starts at character 100,000, so the excerpt begins at 99,900 and has 99 times "x",
    // 10 characters for the word and its spaces, and 191 times "y", which makes 300.
    expect(hit).toMatch(/^notes\/long\.txt:1:…x{99} haystack y{191}…$/);
  });

  it('shows the lines around a match', async () => {
    expect(await search({ query: 'needle', path: 'src', context: 1 })).toEqual([
      '--',
      'src/[id]/b.ts:1:needle 2',
      'src/a.ts-1-one',
      'src/a.ts:2:Needle (1)',
    ]);
    expect(await search({ query: 'one', path: 'src', context: 1 })).toEqual([
      'src/a.ts-2-Needle (1)',
      'src/a.ts:1:one',
    ]);
  });

  it('limits the length of the result, and says how many matches were left out', async () => {
    // A line has 270 characters, too few to be shortened, so 400 lines exceed 100,000 characters
    // and the length ends the list before the limit does. The test of the long line must run
    // earlier, because its first result would otherwise come from this file.
    await writeFile(join(base, folder, 'many.log'), `${'haystack '.repeat(30)}\n`.repeat(400));
    const found = await search({ query: 'haystack', path: 'many.log', limit: 400 });
    expect(found).toContainEqual(expect.stringMatching(/^many\.log: \d+$/));
    expect(found.join('\n').length).toBeLessThan(40_100);
  });

  it('shows a few matches of each file, with generated files at the end', async () => {
    await mkdir(join(base, folder, 'many/app'), { recursive: true });
    const uses = 'import react\nuse(react)\nreact()\n';
    for (const name of ['b', 'a']) await writeFile(join(base, folder, `many/app/${name}.ts`), uses);
    await writeFile(join(base, folder, 'many/package-lock.json'), 'react\n'.repeat(200));
    await mkdir(join(base, folder, 'many/.vostrel'));
    await writeFile(join(base, folder, 'many/.vostrel/copy.ts'), 'react\n');
    const find = async (limit: number) => {
      const use = {
        folder: join(base, folder),
        signal: new AbortController().signal,
      } as ToolCallContext;
      const found = await searchTool.run({ query: 'react', path: 'many', limit }, use);
      return found.text.replaceAll('many/', '').split('\n');
    };
    // Both source files have 3 matches. Two of each use up the limit of 4, so the generated files
    // get none and are listed first among the rest.
    expect(await find(4)).toEqual([
      'app/a.ts:1:import react',
      'app/a.ts:2:use(react)',
      'app/b.ts:1:import react',
      'app/b.ts:2:use(react)',
      '[There are more matches:]',
      '.vostrel/copy.ts: 1',
      'package-lock.json: 200',
      'app/a.ts: 1',
      'app/b.ts: 1',
    ]);
    // Skips the six matches in the source files. Of the 200 in the lock file, 3 are shown and 197
    // remain.
    expect((await find(100)).slice(6)).toEqual([
      '.vostrel/copy.ts:1:react',
      ...[1, 2, 3].map((line) => `package-lock.json:${line}:react`),
      '[There are more matches:]',
      'package-lock.json: 197',
    ]);
  });

  it('finds nothing outside the given folder, even if the glob leads there', async () => {
    const use = {
      folder: join(base, folder, 'src'),
      signal: AbortSignal.any([]),
    } as ToolCallContext;
    // `src` itself contains "needle", so the answer also proves that such a glob isn't dropped.
    for (const path_glob of ['../*.md', '[id]/../../*.md', join(base, '*')]) {
      const answer = await searchTool.run({ query: 'needle', path_glob }, use);
      expect(answer.text).toBe('No matches.');
    }
  });

  it.each([
    { query: 'x', path: '../outside' },
    { query: 'x', path: 'link' },
    { query: '(', regex: true },
  ])('refuses the arguments %j', async (input) => {
    // The first two paths lead to a folder that exists but lies outside the project. The third
    // case is refused because ripgrep can't parse the expression.
    await expect(search(input)).rejects.toMatchObject({ name: 'ToolRefusal' });
  });
});
