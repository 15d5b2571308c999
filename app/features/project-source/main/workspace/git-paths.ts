import { existsSync } from 'node:fs';
import { join, sep } from 'node:path';
import { ForcedSingleFlight } from '../../../../../base/common/single-flight';
import { isDraft } from '../../../../../base/node/atomic-file';
import { hasGitEntry, runGitCommand } from '../../../../../base/node/git';
import { normaliseWatchPath } from '../../contract/project-watch';
import type { IsExcludedFolder } from '../files/folder-tree-watch';

const STATE_FILES = new Set(
  [
    ...['HEAD', 'index', 'packed-refs', 'info/exclude'].flatMap((name) => [name, `${name}.lock`]),
    'ORIG_HEAD',
    'MERGE_HEAD',
    'CHERRY_PICK_HEAD',
    'REVERT_HEAD',
    'REBASE_HEAD',
    'FETCH_HEAD',
    'AUTO_MERGE',
    'logs/HEAD',
  ].map((name) => `.git/${name}`),
);
const STATE_FOLDERS = ['refs/', 'logs/refs/', 'rebase-merge/', 'rebase-apply/', 'sequencer/'].map(
  (name) => `.git/${name}`,
);
/**
 * The subfolders of `.git` that are watched. Changes in others, such as `objects`, don't affect the repository's state.
 */
const WATCHED_GIT_FOLDERS = ['info', 'logs', 'rebase-apply', 'rebase-merge', 'refs', 'sequencer'];

const MAX_NAMED_FOLDERS = 200;
const MAX_LIST_BYTES = 64 * 1024 * 1024;
const LIST_TIMEOUT_MS = 30_000;
/** How long to wait for git. Panels aren't updated until it has responded. */
const PANEL_TIMEOUT_MS = 5000;

/** Returns whether the path is a file of git that changes with a commit, checkout, merge or similar operation. */
export function isGitStateMetadataPath(relativePath: string): boolean {
  const path = normaliseWatchPath(relativePath);
  return STATE_FILES.has(path) || STATE_FOLDERS.some((folder) => path.startsWith(folder));
}

/** Returns the nested repository, such as a submodule, to which the path belongs, or null if there is none. */
function findInnerRepository(folder: string, relativePath: string): string | null {
  const parents = relativePath.split('/').slice(0, -1);
  while (parents.length > 0) {
    const parent = parents.join('/');
    const isRepository = !parents.includes('.git') && hasGitEntry(join(folder, parent));
    if (isRepository) return parent;
    parents.pop();
  }
  return null;
}

/** Returns the paths that git doesn't ignore, including those of deleted files. If git fails, returns all paths. */
async function findNotIgnored(gitPath: string, folder: string, paths: string[]): Promise<string[]> {
  const git = (args: string[], stdin?: string) =>
    runGitCommand(args, folder, { gitPath, stdin, timeoutMs: PANEL_TIMEOUT_MS });
  // Lists tracked and new files with a single command. With two commands, a file that is added to the index between
  // them could be missing from both lists.
  const list = ['ls-files', '--cached', '--others', '--exclude-standard', '-z'];
  const listed = await git(['--literal-pathspecs', ...list, '--', ...paths]);
  if (listed.code !== 0) return paths;
  const files = listed.stdout.normalize().split('\0');
  // The path can also be a folder that contains listed files.
  const isListed = (path: string) => {
    const name = normaliseWatchPath(path).normalize();
    return files.some((file) => file === name || file.startsWith(`${name}/`));
  };

  const listedPaths: string[] = [];
  const deletedPaths: string[] = [];
  for (const path of paths) {
    const isInGitFolder = normaliseWatchPath(path).split('/').includes('.git');
    if (isListed(path)) listedPaths.push(path);
    else if (!isInGitFolder && !existsSync(join(folder, path))) deletedPaths.push(path);
  }
  if (deletedPaths.length === 0) return listedPaths;
  // `git ls-files` can't say whether a deleted untracked file was ignored, so ask `git check-ignore`.
  const { stdout } = await git(['check-ignore', '-z', '--stdin'], deletedPaths.join('\0'));
  const ignoredPaths = stdout.split('\0');
  return [...listedPaths, ...deletedPaths.filter((path) => !ignoredPaths.includes(path))];
}

/** The changed paths of each checkout that still have to be checked with git. */
const pendingChecks = new Map<string, { paths: string[]; flight: ForcedSingleFlight<string[]> }>();

/**
 * Returns whether a change to this path can affect the git status of the checkout. Returns true if git fails or takes
 * too long. While git is running, further paths are collected and then checked with a single command, because agents
 * may change a thousand files in a second.
 */
export async function isGitRelevantPath(
  gitPath: string,
  folder: string,
  relativePath: string,
): Promise<boolean> {
  if (isGitStateMetadataPath(relativePath)) return true;
  // Ignores temporary files. When they are complete, they are renamed, and the new name is reported as well.
  if (normaliseWatchPath(relativePath).startsWith('.git/') || isDraft(relativePath)) return false;
  const repository = findInnerRepository(folder, relativePath);
  if (repository) {
    const pathInRepository = relativePath.slice(repository.length + 1);
    return isGitRelevantPath(gitPath, join(folder, repository), pathInRepository);
  }
  const key = `${gitPath}\0${folder}`;
  const folderChecks = pendingChecks.get(key) ?? { paths: [], flight: new ForcedSingleFlight() };
  pendingChecks.set(key, folderChecks);
  folderChecks.paths.push(relativePath);
  // Passing `true` queues a new check if one is already running, so that it covers all paths collected so far.
  const relevantPaths = await folderChecks.flight.run(true, () =>
    findNotIgnored(gitPath, folder, folderChecks.paths.splice(0)),
  );
  if (!folderChecks.flight.current()) pendingChecks.delete(key);
  return relevantPaths.includes(relativePath);
}

/** Returns whether changes in this subfolder of `.git` can be ignored. */
export const isUnwatchedGitSubfolder: IsExcludedFolder = (pathInGitFolder) =>
  !WATCHED_GIT_FOLDERS.includes(pathInGitFolder.split(sep)[0] ?? '');

/** Lists the ignored folders inside the given ones. */
async function listIgnoredFolders(
  gitPath: string,
  root: string,
  folders: readonly string[],
): Promise<Set<string>> {
  const isOnlyGitFolder = folders.every((folder) => folder.split(sep)[0] === '.git');
  if (isOnlyGitFolder) return new Set();
  // If there are too many folders for a command line, searches the whole checkout.
  const searchesAll = folders.includes('') || folders.length > MAX_NAMED_FOLDERS;
  const searchedFolders = searchesAll ? [] : folders;
  const list = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z'];
  const { stdout } = await runGitCommand([...list, '--', ...searchedFolders], root, {
    gitPath,
    maxBuffer: MAX_LIST_BYTES,
    timeoutMs: LIST_TIMEOUT_MS,
  });
  const ignoredFolders = stdout.split('\0').filter((path) => path.endsWith('/'));
  return new Set(ignoredFolders.map((path) => path.slice(0, -1).replaceAll('/', sep)));
}

/**
 * Returns a function that checks whether changes in a folder of the checkout can be ignored. This is true for installed
 * packages, folders that git ignores, and git's internal folders.
 */
export async function createCheckoutWatchFilter(
  gitPath: string,
  root: string,
  folders: readonly string[],
): Promise<IsExcludedFolder> {
  const ignoredFolders = await listIgnoredFolders(gitPath, root, folders);
  return (path) => {
    const [firstName, ...otherNames] = path.split(sep);
    if (firstName === '.git') {
      return otherNames.length > 0 && isUnwatchedGitSubfolder(otherNames.join(sep));
    }
    const name = otherNames.at(-1) ?? firstName;
    return name === 'node_modules' || name === '.git' || ignoredFolders.has(path);
  };
}
