import { constants, type Stats } from 'node:fs';
import { copyFile, cp, mkdir, readlink, rm, symlink } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { someAtOnce } from '../../../../../../base/common/some-at-once';
import { runGitCommand } from '../../../../../../base/node/git';
import { statusOf } from '../../../../../../base/node/status-of';
import { splitPaths } from '../../publishing/commit';
import { parseNameStatus } from '../diffs/change-list';

const READ_TIMEOUT_MS = 60_000;
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
const FILES_AT_ONCE = 16;
const SUBMODULE = /^160000 \S+ \d\t/;

async function listOf(folder: string, ...args: string[]): Promise<string[]> {
  const result = await runGitCommand(args, folder, {
    env: { GIT_OPTIONAL_LOCKS: '0' },
    timeoutMs: READ_TIMEOUT_MS,
    maxBuffer: MAX_OUTPUT_BYTES,
  });
  if (result.code === 0) return splitPaths(result.stdout);
  throw new Error(result.stderr.trim() || 'Could not read the project files.');
}

/** On one side a folder may be what is a file on the other: then nothing is at the path. */
const entryAt = (path: string): Promise<Stats | null> =>
  statusOf(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOTDIR') return null;
    throw error;
  });

/** Links stay links, and a repository inside arrives as plain files. */
async function copyEntry(source: string, target: string): Promise<void> {
  const status = await entryAt(source);
  if (!status) return;
  await rm(target, { recursive: true, force: true });
  await mkdir(dirname(target), { recursive: true });
  if (status.isSymbolicLink()) {
    await symlink(await readlink(source, 'buffer'), target);
  } else if (status.isDirectory()) {
    await cp(source, target, {
      recursive: true,
      verbatimSymlinks: true,
      filter: (path) => basename(path) !== '.git',
    });
  } else if (status.isFile()) {
    await copyFile(source, target, constants.COPYFILE_FICLONE);
  }
}

/**
 * Brings a fresh worktree to the state of another checkout's files, of which only those are touched
 * that differ. What git ignores stays behind. Git lists no file that lies behind a link, so neither
 * removing nor copying can leave the two folders.
 */
export async function copyWorktreeFiles(source: string, worktree: string): Promise<void> {
  const [commit] = await listOf(worktree, 'rev-parse', '--revs-only', 'HEAD');
  const [nothing] = commit ? [] : await listOf(source, 'hash-object', '-t', 'tree', '/dev/null');
  const start = (commit ?? nothing ?? '').trim();
  const names = ['--name-status', '--no-renames', '--ignore-submodules', '-z'];
  const [differing, held, others] = await Promise.all([
    listOf(source, 'diff', ...names, start, '--'),
    listOf(source, 'ls-files', '-z', '--stage'),
    listOf(source, 'ls-files', '-z', '--others', '--exclude-standard'),
  ]);
  const changed = parseNameStatus(differing);
  const submodules = held.filter((entry) => SUBMODULE.test(entry));
  const toCopy = new Set([
    ...changed.filter(({ status }) => status !== 'deleted').map(({ path }) => path),
    ...submodules.map((entry) => entry.slice(entry.indexOf('\t') + 1)),
    ...others,
  ]);
  await someAtOnce(FILES_AT_ONCE, changed, ({ path }) =>
    rm(join(worktree, path), { recursive: true, force: true }),
  );
  await someAtOnce(FILES_AT_ONCE, [...toCopy], (path) =>
    copyEntry(join(source, path), join(worktree, path)),
  );
}
