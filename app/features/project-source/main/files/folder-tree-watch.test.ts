/*
 * Tests the tree watch on real folders. With the platform set to macOS, one recursive watch must
 * serve the whole tree and still hide excluded folders. In the other test, a root that was deleted
 * and created again must be watched once more.
 */
import { mkdirSync, rmSync, watch } from 'node:fs';
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { createTemporaryFolder, makeRepository } from '../project-fixture';
import { createCheckoutWatchFilter } from '../workspace/git-paths';
import { watchFolderTree } from './folder-tree-watch';

// Keeps the real functions and only records their calls, so that the watches work and can be
// counted.
vi.mock('node:fs', { spy: true });

it('on macOS, a single watch covers all subfolders, but doesn’t report changes in excluded ones', async () => {
  // Must come before the tree is created, because the platform is read once at its start.
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  const folder = await createTemporaryFolder(onTestFinished);
  const project = join(folder, 'shop');
  const write = (path: string) => writeFile(join(project, path), String(Math.random()));
  await mkdir(join(project, 'node_modules/x'), { recursive: true });
  await makeRepository(project);
  await writeFile(join(project, '.gitignore'), 'dist\n');
  const heard = new Set<string | null>();
  const tree = await watchFolderTree(project, {
    createExclusionFilter: (folders) => createCheckoutWatchFilter('git', project, folders),
    onChange: (path) => heard.add(path),
  });
  onTestFinished(() => {
    tree.close();
    vi.restoreAllMocks();
  });

  for (const name of ['dist', 'src']) {
    await mkdir(join(folder, name, 'deep'), { recursive: true });
    await writeFile(join(folder, name, 'deep/a.ts'), '');
    // Moves in a finished folder, so the files in it cause no events of their own. The name is
    // reported only after the search of the new folder has ended.
    await rename(join(folder, name), join(project, name));
    await vi.waitFor(() => expect(heard).toContain(name));
  }
  // Git itself would also delete lock files, which sometimes ends the emulated recursive watch of Node.js on Linux.
  const index = await readFile(join(project, '.git/index'));
  await writeFile(
    join(project, '.git/refs/heads/next'),
    await runGit(['rev-parse', 'HEAD'], project),
  );
  await writeFile(join(project, '.git/HEAD'), 'ref: refs/heads/next\n');
  await writeFile(join(project, '.git/index'), index);
  await vi.waitFor(async () => {
    // Writes again on each attempt, to excluded places as well, so that unwanted events have a
    // chance to show up before the check below.
    for (const place of ['dist/deep', 'node_modules/x', 'src/deep']) await write(`${place}/a.ts`);
    const wanted = ['.git/HEAD', '.git/index', '.git/refs/heads/next', 'src/deep/a.ts'];
    expect([...heard]).toEqual(expect.arrayContaining(wanted));
  });
  // The slash matters: `dist` itself may be reported, because its parent is watched, but
  // `dist/deep` may not.
  const unwanted = /^(?:dist|node_modules|\.git\/objects)\//;
  expect([...heard].filter((path) => path && unwanted.test(path))).toEqual([]);
  // Keeps only calls that set `recursive`, as the folder watch does, so that other calls of
  // `watch` don't count.
  const ours = vi
    .mocked(watch)
    .mock.calls.filter(([, options]) => Object(options).recursive !== undefined);
  expect(ours).toEqual([[project, { persistent: false, recursive: true }]]);
});

it('a folder is watched again after it was deleted and created again', async () => {
  const folder = await createTemporaryFolder(onTestFinished);
  const checkout = join(folder, 'checkout');
  await mkdir(join(checkout, 'src'), { recursive: true });
  const changes: (string | null)[] = [];
  const tree = await watchFolderTree(checkout, {
    createExclusionFilter: async () => () => false,
    onChange: (path) => changes.push(path),
  });
  onTestFinished(tree.close);
  // Synchronous, so that the folder exists again before the watch is told that it was deleted.
  rmSync(checkout, { recursive: true });
  mkdirSync(join(checkout, 'src'), { recursive: true });
  // Null stands for the root. It is checked again only after a delay of one second, so the default
  // timeout of `waitFor` would be too short.
  await vi.waitFor(() => expect(changes).toContain(null), { timeout: 10_000 });
  // Written after the null event, because by then the new folders are watched.
  await writeFile(join(checkout, 'src/a.ts'), 'new');
  await vi.waitFor(() => expect(changes).toContain('src/a.ts'), { timeout: 10_000 });
});
