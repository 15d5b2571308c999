import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isNotFoundError } from '../../../base/node/file-status';
import { returnOnGitError, runGitAndSplitOutputAtNul } from '../../../base/node/git';
import { findAppToPublish } from '../../../base/node/project/find-app';
import { getProjectFiles } from '../../../base/node/project/project-files';
import { createGitServerEnvironment, getGitExecutablePath } from '../git-host/host-git';
import {
  CACHE_FOLDERS,
  getBuiltProjectFiles,
  isUnchangedSinceRecorded,
  PACKAGE_FOLDERS,
  readBuildRecord,
} from './built-files';

const SKIPPED_FOLDERS = [...PACKAGE_FOLDERS, ...CACHE_FOLDERS];
/** Matches PID files, which are useless after their process has ended. */
const PROCESS_FILE = /\.pid$/;
/** Matches the journals of databases, which exist while a database is open, or after a crash. */
const JOURNAL = /-(?:wal|shm|journal)$|\.wal$/;

/** Returns the first folder in a path, or null for a file in the top folder. */
const getFirstFolder = (path: string): string | null => /^[^/]+(?=\/)/.exec(path)?.[0] ?? null;

/** Lists the files of a version, except packages, caches, and files with process IDs. */
async function listFiles(versionFolder: string): Promise<string[]> {
  const files: string[] = [];

  async function searchFolder(subfolder: string): Promise<void> {
    const entries = await readdir(join(versionFolder, subfolder), { withFileTypes: true }).catch(
      (error) => {
        // The running app may have deleted the folder.
        if (isNotFoundError(error)) return [];
        throw error;
      },
    );
    // Skips virtual environments of Python, which can have any name.
    const isPythonEnvironment = entries.some(({ name }) => name === 'pyvenv.cfg');
    if (isPythonEnvironment && subfolder !== '') return;
    for (const entry of entries) {
      const path = join(subfolder, entry.name);
      if (PROCESS_FILE.test(entry.name)) continue;
      if (!entry.isDirectory()) files.push(path);
      else if (!SKIPPED_FOLDERS.includes(entry.name)) await searchFolder(path);
    }
  }

  await searchFolder('');
  return files;
}

/** Runs a git command that lists files of a version. Ignores the user's own git settings. */
export const listFilesWithGit = (versionFolder: string, ...args: string[]): Promise<string[]> =>
  runGitAndSplitOutputAtNul([...args, '-z'], versionFolder, {
    gitPath: getGitExecutablePath(),
    env: createGitServerEnvironment(join(versionFolder, '.git', 'no-hooks')),
  });

/** Returns the files that haven't changed since they were committed. */
async function findUnchangedFiles(versionFolder: string): Promise<Set<string>> {
  const list = (...args: string[]) =>
    listFilesWithGit(versionFolder, ...args).catch(returnOnGitError([]));
  const [allFiles, changedFiles] = await Promise.all([
    list('ls-files'),
    list('diff', '--name-only', '--no-ext-diff', '--no-textconv', '--ignore-submodules', 'HEAD'),
  ]);
  const unchangedFiles = new Set(allFiles);
  for (const path of changedFiles) unchangedFiles.delete(path);
  return unchangedFiles;
}

/**
 * Reads which files of a published version are original. `isWrittenByApp` returns whether the app has created or changed
 * a file. It compares the file with its recorded state after the build. If there is no record of the file, it compares
 * it with the published commit.
 */
export async function readOriginalFiles(versionFolder: string) {
  const [buildRecord, unchangedCommittedFiles] = await Promise.all([
    readBuildRecord(versionFolder),
    findUnchangedFiles(versionFolder),
  ]);
  return {
    unchangedCommittedFiles,
    async isWrittenByApp(path: string): Promise<boolean> {
      const recordedFile = buildRecord?.get(path);
      const isUnchanged = recordedFile
        ? await isUnchangedSinceRecorded(versionFolder, path, recordedFile)
        : unchangedCommittedFiles.has(path);
      return !isUnchanged;
    },
  };
}

/**
 * Finds the files that an app has created or changed in its version's folder, including ignored ones. If the origin of
 * a file is unclear, it is included, because keeping a useless file is better than losing data.
 */
export async function findFilesWrittenByPublishedApp(appVersionFolder: string): Promise<string[]> {
  const app = await findAppToPublish(
    getProjectFiles(appVersionFolder),
    await getBuiltProjectFiles(appVersionFolder),
  ).catch(() => null);
  // An app that consists only of static pages doesn't write files.
  if (app && 'pages' in app) return [];
  const [files, { unchangedCommittedFiles, isWrittenByApp }] = await Promise.all([
    listFiles(appVersionFolder),
    readOriginalFiles(appVersionFolder),
  ]);
  const writtenFiles = new Set<string>();
  for (const path of files) {
    if (await isWrittenByApp(path)) writtenFiles.add(path);
  }

  // A database and its journal must be moved together. Derive the database's name from the journal's, because the list
  // may contain only the journal.
  const databases = new Set([...writtenFiles].map((path) => path.replace(JOURNAL, '')));
  // If the app wrote to a top-level folder, treats the other uncommitted files in that folder as app data as well.
  const writtenFolders = new Set([...writtenFiles].map(getFirstFolder));
  writtenFolders.delete(null);
  const relatedFiles = files.filter((path) => {
    if (writtenFiles.has(path)) return false;
    const isInWrittenFolder = writtenFolders.has(getFirstFolder(path));
    return databases.has(path) || (isInWrittenFolder && !unchangedCommittedFiles.has(path));
  });
  // Puts `writtenFiles` at the end, so that the caller moves them last. If the move is interrupted, the next call needs
  // them in their old place to find the related files again.
  return [...relatedFiles, ...writtenFiles];
}

/** Returns the top-level file or folder for each path, because users recognize these names. */
export const getTopLevelNames = (filePaths: readonly string[]): string[] => [
  ...new Set(filePaths.map((path) => getFirstFolder(path) ?? path.replace(JOURNAL, ''))),
];
