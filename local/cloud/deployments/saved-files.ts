import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isNotFoundError } from '../../../base/node/file-status';
import { listWithGit, returnOnGitError } from '../../../base/node/git';
import { findApp } from '../../../base/node/project/find-app';
import { getProjectFiles } from '../../../base/node/project/project-files';
import { createHostGitEnvironment, getHostGitPath } from '../git-host/host-git';
import { getFilesOfBuild, CACHE_FOLDERS, hasRecordedContent, PACKAGE_FOLDERS, readBuildRecord } from './built-files';

const LEFT_OUT = [...PACKAGE_FOLDERS, ...CACHE_FOLDERS];
/** Names a process, which ends with its version. */
const PROCESS_FILE = /\.pid$/;
/** Beside a database, for as long as it is open or was not closed well. */
const JOURNAL = /-(?:wal|shm|journal)$|\.wal$/;

/** The first folder on the way to a file; null at the top. */
const firstFolder = (path: string): string | null => /^[^/]+(?=\/)/.exec(path)?.[0] ?? null;

/** All but what can be had again. */
async function ownFiles(version: string): Promise<string[]> {
  const found: string[] = [];
  async function look(place: string): Promise<void> {
    const entries = await readdir(join(version, place), { withFileTypes: true }).catch((error) => {
      // The app may be running.
      if (isNotFoundError(error)) return [];
      throw error;
    });
    // An environment of Python's, whatever its name.
    if (place && entries.some(({ name }) => name === 'pyvenv.cfg')) return;
    for (const entry of entries) {
      const path = join(place, entry.name);
      if (PROCESS_FILE.test(entry.name)) continue;
      if (!entry.isDirectory()) found.push(path);
      else if (!LEFT_OUT.includes(entry.name)) await look(path);
    }
  }
  await look('');
  return found;
}

/** Which of its files are as they were committed. */
async function committedFiles(version: string): Promise<Set<string>> {
  const env = createHostGitEnvironment(join(version, '.git', 'no-hooks'));
  const list = (...args: string[]) =>
    listWithGit([...args, '-z'], version, { gitPath: getHostGitPath(), env }).catch(
      returnOnGitError([]),
    );
  const [all, changed] = await Promise.all([
    list('ls-files'),
    list('diff', '--name-only', '--no-ext-diff', '--no-textconv', '--ignore-submodules', 'HEAD'),
  ]);
  const committed = new Set(all);
  for (const path of changed) committed.delete(path);
  return committed;
}

/**
 * What the app of a version has written or changed beside its code, ignored files too. A file that can't be
 * told from the app's own counts as one: it is better kept for nothing than lost.
 */
export async function findSavedFiles(version: string): Promise<string[]> {
  const app = await findApp(getProjectFiles(version), await getFilesOfBuild(version)).catch(() => null);
  // Nothing writes beside mere pages.
  if (app && 'pages' in app) return [];
  const [files, built, committed] = await Promise.all([
    ownFiles(version),
    readBuildRecord(version),
    committedFiles(version),
  ]);
  const written = new Set<string>();
  for (const path of files) {
    const before = built?.get(path);
    if (before ? await hasRecordedContent(version, path, before) : committed.has(path)) continue;
    written.add(path);
  }
  // A database is more than its youngest files.
  const places = new Set([...written].map(firstFolder));
  places.delete(null);
  const journals = new Set([...written].map((path) => path.replace(JOURNAL, '')));
  const along = files.filter(
    (path) =>
      !written.has(path) &&
      (journals.has(path) || (places.has(firstFolder(path)) && !committed.has(path))),
  );
  // As long as one that was written is there, it tells what goes along with it.
  return [...along, ...written];
}

/** As people know them: by the first folder or file. */
export const getTopLevelNames = (paths: readonly string[]): string[] => [
  ...new Set(paths.map((path) => firstFolder(path) ?? path.replace(JOURNAL, ''))),
];
