import { constants } from 'node:fs';
import { copyFile, cp, mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { someAtOnce } from '../../../../../../base/common/some-at-once';
import { succeeds } from '../../../../../../base/common/succeeds';
import { isMadeForConversation, projectBeside } from '../../../../../../base/node/git';
import {
  generatedDirectory,
  generatedFile,
} from '../../../../../../base/node/project/generated-output';
import { statusAtOnce } from '../../../../../../base/node/status-of';
import { pathIn } from '../checkpoints/checkpoint-git';
import { IS_LOCK_FILE } from '../known-lines';
import { notesOf } from './chat-notes';
import { contentOf, type FileVersions, filterFiles } from './file-versions';

/** Nobody formats or writes longer ones by hand. */
export const LARGEST_TEXT = 1024 * 1024;
const MOST_TEXTS = 1000;
const FILES_AT_ONCE = 16;

const folderIn = (worktree: string): string => join(notesOf(worktree), 'carried-texts');
const placeOf = (worktree: string, version: string): string =>
  join(folderIn(worktree), contentOf(version));

export function isComparable(folder: string, name: string): boolean {
  const status = statusAtOnce(pathIn(folder, name));
  return status?.isFile() === true && status.size > 0 && status.size <= LARGEST_TEXT;
}

/** A lock file or a build: programs write both anew, and much alike. */
export const isOfPrograms = (name: string): boolean =>
  IS_LOCK_FILE.test(name) || generatedFile(name) || generatedDirectory(name, false);

/** One that the user has no more. */
export const isWrittenAnew = (worktree: string, name: string): boolean =>
  isOfPrograms(name) && !statusAtOnce(pathIn(projectBeside(worktree), name));

/**
 * Keeps the texts that came along and that no commit has: the user may change or remove them before the agent's
 * work is compared.
 */
export async function keepTexts(
  source: string,
  worktree: string,
  added: readonly string[],
  versions: FileVersions,
): Promise<void> {
  const isNew = new Set(added);
  let count = 0;
  const isKept = (name: string) =>
    count < MOST_TEXTS && isNew.has(name) && isComparable(source, name) && ++count > 0;
  const texts = [...(await filterFiles(versions, isKept))];
  if (texts.length === 0) return;
  await mkdir(folderIn(worktree), { recursive: true, mode: 0o700 });
  await someAtOnce(FILES_AT_ONCE, texts, ([name, version]) =>
    copyFile(pathIn(source, name), placeOf(worktree, version), constants.COPYFILE_FICLONE),
  );
}

export const passOnTexts = (from: string, to: string): Promise<boolean> =>
  succeeds(cp(folderIn(from), folderIn(to), { recursive: true }));

/** A text that came along, as it was or at least as the project's folder has it now; empty for none. */
export async function readCarriedText(
  worktree: string,
  [name, version]: [string, string],
): Promise<string> {
  const project = isMadeForConversation(worktree) ? projectBeside(worktree) : worktree;
  const readNow = () =>
    isComparable(project, name) ? readFile(pathIn(project, name), 'latin1') : '';
  return readFile(placeOf(worktree, version), 'latin1').catch(readNow);
}
