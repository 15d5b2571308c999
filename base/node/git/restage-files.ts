import { randomUUID } from 'node:crypto';
import { readdir, readFile, stat } from 'node:fs/promises';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { isProcessAlive } from '../is-alive';
import {
  readFileIfPresent,
  removeFileIfPresent,
  writePrivateFileAtomically,
} from '../private-file';
import { returnOnGitError } from './git-failures';
import { findGitFolder, resolveCommonGitFolder } from './git-folder';
import { findGitProcessesIn } from './lock-holder';
import { type GitRunOptions, runGit, runGitAndSplitOutputAtNul } from './run-git';

interface StagedFilesNote {
  /** The commit that was checked out, or an empty string if there was none. */
  head: string;
  /** The index entries as git lists them: "MODE BLOB STAGE\tPATH". */
  entries: string[];
}

/**
 * Matches the names of notes, such as `vostrel-staged-1234-UUID`. A note is a file in a checkout's git folder. It lists
 * the files that the process with the ID 1234 has temporarily unstaged.
 */
const NOTE_FILE_NAME = /^vostrel-staged-(\d+)-[\da-f-]{36}$/;
const pendingNotes = new Set<string>();

const pathOf = (entry: string) => entry.slice(entry.indexOf('\t') + 1);

/** Adds entries of the form "MODE BLOB STAGE\tPATH" to the index, except for files that are already staged. */
async function stageMissingFiles(
  folder: string,
  entries: readonly string[],
  { gitDirOptions = [], ...gitOptions }: GitRunOptions & { gitDirOptions?: string[] },
): Promise<void> {
  const stagedPaths = new Set(
    await runGitAndSplitOutputAtNul([...gitDirOptions, 'ls-files', '-z'], folder, gitOptions),
  );
  const missing = entries.filter((entry) => !stagedPaths.has(pathOf(entry)));
  if (missing.length === 0) return;
  const input = missing.map((entry) => `${entry}\0`).join('');
  await runGit([...gitDirOptions, 'update-index', '-z', '--index-info'], folder, {
    ...gitOptions,
    input,
  });
}

/**
 * Saves the staged versions of `paths`, or of all files if `paths` is empty, before they are unstaged temporarily. The
 * returned function stages them again.
 */
export async function saveStagedFilesToRestoreLater(
  root: string,
  paths: readonly string[],
  { env, gitPath }: GitRunOptions = {},
): Promise<() => Promise<void>> {
  const gitOptions = { env, gitPath };
  const list = ['--literal-pathspecs', 'ls-files', '--stage', '-z', '--', ...paths];
  const entries = await runGitAndSplitOutputAtNul(list, root, gitOptions);
  if (entries.length === 0) return async () => {};
  const head = await runGit(['rev-parse', '--revs-only', 'HEAD'], root, gitOptions);
  // The path of the file that lists the temporarily unstaged files. If this process is killed before it stages them
  // again, `restoreStagedFilesAfterCrash` reads this file and stages them.
  const notePath = join(
    findGitFolder(root) ?? root,
    `vostrel-staged-${process.pid}-${randomUUID()}`,
  );
  pendingNotes.add(notePath);
  await writePrivateFileAtomically(
    notePath,
    JSON.stringify({ head, entries } satisfies StagedFilesNote),
  );
  return async () => {
    try {
      await stageMissingFiles(root, entries, gitOptions);
      await removeFileIfPresent(notePath);
    } finally {
      pendingNotes.delete(notePath);
    }
  };
}

async function isStillPending(notePath: string, processId: number): Promise<boolean> {
  if (processId === process.pid) return pendingNotes.has(notePath);
  const { mtimeMs } = await stat(notePath);
  return isProcessAlive(processId) && Date.now() - mtimeMs < uptime() * 1000;
}

async function wasReset(gitFolder: string, notePath: string): Promise<boolean> {
  const { mtimeMs } = await stat(notePath);
  const log = (await readFileIfPresent(join(gitFolder, 'logs/HEAD'))) ?? '';
  const resets = [...log.matchAll(/ (\d+) [+-]\d{4}\treset: /g)];
  return resets.some(([, seconds]) => Number(seconds) * 1000 > mtimeMs);
}

/**
 * Matches git commands that create commits. No files may be staged while one is running, because its commit would
 * include them.
 */
const MAKES_COMMITS = / (?:am|cherry-pick|commit|merge|pull|rebase|revert)(?: |$)/;

/** Restages the files listed in a note, except those that have been committed since. */
async function stageUncommittedFiles(gitFolder: string, notePath: string): Promise<void> {
  const { head, entries } = JSON.parse(await readFile(notePath, 'utf8')) as StagedFilesNote;
  const gitDirOptions = ['--git-dir', gitFolder];
  const newCommits = head ? `${head}..HEAD` : 'HEAD';
  const flags = ['--first-parent', '-m', '--format=', '--name-only', '-z'];
  const listCommitted = [...gitDirOptions, 'log', ...flags, newCommits, '--'];
  // Skips files that were committed in the meantime. If the user has deleted such a file since then, staging it again
  // would restore it.
  const committedFiles = new Set(
    await runGitAndSplitOutputAtNul(listCommitted, gitFolder).catch(returnOnGitError([])),
  );
  const uncommittedEntries = entries.filter((entry) => !committedFiles.has(pathOf(entry)));
  await stageMissingFiles(gitFolder, uncommittedEntries, { gitDirOptions });
}

async function stageFromNote(gitFolder: string, notePath: string): Promise<void> {
  const runningCommits = await findGitProcessesIn(gitFolder, ({ command }) =>
    MAKES_COMMITS.test(command),
  );
  if (runningCommits.length > 0) return;
  if (!(await wasReset(gitFolder, notePath))) await stageUncommittedFiles(gitFolder, notePath);
  await removeFileIfPresent(notePath);
}

/**
 * If a process was killed after it had temporarily unstaged files, stages these files again. If `checkoutFolder` is a
 * worktree, also does this in the project folder. Keeps later changes by the user. Never throws.
 */
export async function restoreStagedFilesAfterCrash(checkoutFolder: string): Promise<void> {
  try {
    const ownGitFolder = findGitFolder(checkoutFolder);
    const gitFolders = ownGitFolder
      ? new Set([ownGitFolder, await resolveCommonGitFolder(ownGitFolder)])
      : [];
    for (const gitFolder of gitFolders) {
      for (const name of await readdir(gitFolder)) {
        const [, processId] = NOTE_FILE_NAME.exec(name) ?? [];
        const notePath = join(gitFolder, name);
        if (processId && !(await isStillPending(notePath, Number(processId))))
          await stageFromNote(gitFolder, notePath);
      }
    }
  } catch (error) {
    console.warn(`[git] Could not stage the files in ${checkoutFolder} again yet:`, error);
  }
}
