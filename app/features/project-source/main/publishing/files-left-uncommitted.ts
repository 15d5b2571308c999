import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from '../../../../../base/node/atomic-file';
import {
  commitWithoutNewEnvFiles,
  findGitFolder,
  runGitAndSplitOutputAtNul,
} from '../../../../../base/node/git';
import { readFileIfPresent } from '../../../../../base/node/private-file';
import { createIpcFailure } from '../../../../shared/ipc-failure';

/** Creates the response for an action that can't start until the user has decided whether to include these files. */
export const createUncommittedFilesFailure = (uncommittedFiles: string[]) => ({
  ...createIpcFailure(
    'Some files are not committed yet. Choose whether to commit and push them, too.',
    'UNCOMMITTED_FILES',
  ),
  uncommittedFiles,
});

/** Returns the path of the file that lists what the last commit of staged changes has left uncommitted. */
const getRecordFile = (checkout: string) =>
  join(findGitFolder(checkout) ?? '', 'vostrel-left-uncommitted');

/** Lists the names of all uncommitted files. Lists new files individually, even if their folder is new. */
export async function listUncommittedFiles(checkout: string): Promise<string[]> {
  const status = ['--no-optional-locks', 'status', '--porcelain', '--no-renames'];
  const list = [...status, '--untracked-files=all', '-z'];
  const records = await runGitAndSplitOutputAtNul(list, checkout);
  return records.map((record) => record.slice(3));
}

const listFilesForNextCommit = (checkout: string) =>
  commitWithoutNewEnvFiles(checkout, () => listUncommittedFiles(checkout));

/** Records which files are still uncommitted after the user has committed only the staged changes. */
export async function recordFilesLeftUncommitted(checkout: string): Promise<void> {
  const names = await listFilesForNextCommit(checkout);
  await writeFileAtomically(getRecordFile(checkout), JSON.stringify(names), 0o600);
}

/** Deletes the record. Call this after a commit of all changes. */
export const forgetFilesLeftUncommitted = (checkout: string): Promise<void> =>
  rm(getRecordFile(checkout), { force: true });

/**
 * Lists all uncommitted files if the user has left out at least one of them by committing only the staged changes.
 * Otherwise, returns an empty list.
 */
export async function findFilesLeftUncommitted(checkout: string): Promise<string[]> {
  const record = await readFileIfPresent(getRecordFile(checkout));
  const leftOut = new Set<string>(JSON.parse(record ?? '[]'));
  if (leftOut.size === 0) return [];
  const names = await listFilesForNextCommit(checkout);
  return names.some((name) => leftOut.has(name)) ? names : [];
}
