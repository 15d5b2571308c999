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

export async function measureTime(operation: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await operation();
  return performance.now() - start;
}

export async function makeFiles(folder: string, count: number): Promise<void> {
  await mkdir(folder, { recursive: true });
  await Promise.all(
    // Writes different content to each file. Git would store identical files as a single object, which would distort
    // measurements.
    Array.from({ length: count }, async (_, number) => {
      const path = join(folder, `${number}.ts`);
      await writeFile(path, path);
    }),
  );
}

/** Creates a project with 20,000 files, in addition to its packages. */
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

/** Runs git directly, without the application's own code. */
export async function runPlainGit(folder: string, ...args: string[]): Promise<void> {
  // Starts git in its own session, as the application does. Some systems share processor time between sessions, so this
  // affects how fast git runs.
  const child = spawn('git', args, {
    cwd: folder,
    stdio: ['ignore', 'pipe', 'ignore'],
    detached: true,
  });
  child.stdout.resume();
  await once(child, 'close');
}

/** Commits all files of the project, and changes 300 of them. */
export async function makeChanges(root: string): Promise<string[]> {
  const asSomebody = ['-c', 'user.name=A', '-c', 'user.email=a@b', '-c', 'gc.auto=0'];
  await runGit(['add', '.'], root, { timeoutMs: 60_000 });
  await runGit([...asSomebody, 'commit', '-qm', 'All'], root, { timeoutMs: 60_000 });
  // Packs the repository, so that it is like a fresh clone. Otherwise, git would soon pack it by itself during a
  // measurement.
  await runGit(['gc', '--quiet'], root, { timeoutMs: 60_000 });
  const changed = Array.from(
    { length: CHANGES },
    (_, number) => `area-${number % 40}/part-${number}/${number % FILES_OF_FOLDER}.ts`,
  );
  await Promise.all(changed.map((path) => writeFile(join(root, path), 'changed')));
  return changed;
}

export async function copyToWorktree(root: string, worktree: string, changed: readonly string[]) {
  await runPlainGit(root, 'worktree', 'add', '-b', basename(worktree), worktree);
  for (const path of changed) await copyFile(join(root, path), join(worktree, path));
}
