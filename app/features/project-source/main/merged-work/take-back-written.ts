import { readFile, rm } from 'node:fs/promises';
import { reportsFullLocalDisk } from '../../../../shared/ipc-failure';
import { pathIn } from '../workspace/checkpoints/checkpoint-git';
import {
  type Git,
  gitIn,
  listAsFound,
  parseRawList,
  RAW_LIST,
  readOpenVersions,
} from '../workspace/worktrees/file-versions';

/** How git names a file that it may not replace: its folder is closed, or another program holds it. */
export const HELD_FILE = /(?:unlink old|create (?:file|directory at)) '?(.+?)'?: (.+)/;

/** Whether git had begun to write: nothing is wrong with the user's files, and the same works later. */
export const isCutShort = (words: string): boolean =>
  reportsFullLocalDisk(words) || HELD_FILE.test(words);

/** Whether a file has only the beginning of its new version: the disk was full then. */
async function isHalfWritten(git: Git, path: Buffer, version = ''): Promise<boolean> {
  const [, content = ''] = version.split(' ');
  const there = await readFile(path, 'latin1').catch(() => null);
  const whole = await git(['cat-file', 'blob', content]).catch(() => '');
  return there !== null && whole.startsWith(there);
}

/**
 * Where git can't write one file it leaves all others in their new version, and its list as it was: they
 * would pass for changes of the user's own, and go along with the next chat. This brings them back.
 */
export async function takeBackWritten(
  folder: string,
  merged: string,
  words: string,
): Promise<void> {
  const git = gitIn(folder);
  try {
    const coming = await parseRawList(await git(['diff-tree', '-r', ...RAW_LIST, 'HEAD', merged]));
    const written: string[] = [];
    // Git needs room for this, too: that of the file which filled the disk.
    const [, last = ''] = /unable to write file (.+)/.exec(words) ?? [];
    if (await isHalfWritten(git, pathIn(folder, last), coming.get(last))) {
      await rm(pathIn(folder, last));
      written.push(last);
    }
    for (const [name, version] of await readOpenVersions(folder, [...coming.keys()])) {
      const path = pathIn(folder, name);
      const isWhole = coming.get(name) === version;
      if (!isWhole && !(await isHalfWritten(git, path, coming.get(name)))) continue;
      if (!isWhole) await rm(path);
      written.push(name);
    }
    const before = await git(['write-tree']);
    try {
      await listAsFound(git, folder, written);
      await git(['read-tree', '-m', '-u', await git(['write-tree']), before]);
    } catch (error) {
      await git(['read-tree', '--reset', before]);
      throw error;
    }
  } catch (error) {
    console.warn(`Half of a merge has stayed in ${folder}:`, error);
  }
}
