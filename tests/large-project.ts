import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFile, mkdir, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { performance } from 'node:perf_hooks';
import { runGit } from '../base/node/git';

const FOLDERS = 2000;
const FILES_OF_FOLDER = 10;
const PACKAGES = 3000;
const CHANGES = 300;

export const median = (values: number[]): number =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;

export async function timed(operation: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await operation();
  return performance.now() - start;
}

export async function makeFiles(folder: string, count: number): Promise<void> {
  await mkdir(folder, { recursive: true });
  await Promise.all(
    // Git keeps equal files as one, which every checkout would wait for.
    Array.from({ length: count }, async (_, number) => {
      const path = join(folder, `${number}.ts`);
      await writeFile(path, path);
    }),
  );
}

/** A project of 20,000 files beside its packages. */
export async function makeProject(root: string): Promise<void> {
  for (let number = 0; number < FOLDERS; number += 1) {
    await makeFiles(join(root, `area-${number % 40}`, `part-${number}`), FILES_OF_FOLDER);
  }
  for (let number = 0; number < PACKAGES; number += 1) {
    await makeFiles(join(root, 'node_modules', `package-${number}`), 5);
  }
  await writeFile(join(root, '.gitignore'), 'node_modules\n');
  await runGit(['init', '-qb', 'main'], root);
}

/** Git as anybody would start it. */
export async function bareGit(folder: string, ...args: string[]): Promise<void> {
  // In a session of its own, as the application's: some systems share out the processors among those.
  const child = spawn('git', args, {
    cwd: folder,
    stdio: ['ignore', 'pipe', 'ignore'],
    detached: true,
  });
  child.stdout.resume();
  await once(child, 'close');
}

/** 300 changes among the project's 20,000 files. */
export async function makeChanges(root: string): Promise<string[]> {
  const asSomebody = ['-c', 'user.name=A', '-c', 'user.email=a@b', '-c', 'gc.auto=0'];
  await runGit(['add', '.'], root, { timeoutMs: 60_000 });
  await runGit([...asSomebody, 'commit', '-qm', 'All'], root, { timeoutMs: 60_000 });
  // As a clone has them; git would soon do the same by itself, in the midst of a measurement.
  await runGit(['gc', '--quiet'], root, { timeoutMs: 60_000 });
  const changed = Array.from(
    { length: CHANGES },
    (_, number) => `area-${number % 40}/part-${number}/${number % FILES_OF_FOLDER}.ts`,
  );
  await Promise.all(changed.map((path) => writeFile(join(root, path), 'changed')));
  return changed;
}

/** What a move to a worktree cannot do without: the checkout, and the changed files. */
export async function plainMove(root: string, worktree: string, changed: readonly string[]) {
  await bareGit(root, 'worktree', 'add', '-b', basename(worktree), worktree);
  for (const path of changed) await copyFile(join(root, path), join(worktree, path));
}
