import { existsSync } from 'node:fs';
import { join, sep } from 'node:path';
import { ForcedSingleFlight } from '../../../../../base/common/single-flight';
import { isDraft } from '../../../../../base/node/atomic-file';
import { hasGitEntry, runGitCommand } from '../../../../../base/node/git';
import { normaliseWatchPath } from '../../contract/project-watch';
import type { LeftOut } from '../files/folder-tree-watch';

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
/** The folders right below git's own in which state can change; objects are none. */
const WATCHED_GIT_FOLDERS = ['info', 'logs', 'rebase-apply', 'rebase-merge', 'refs', 'sequencer'];

const MOST_NAMED_FOLDERS = 200;
const MAX_LIST_BYTES = 64 * 1024 * 1024;
const LIST_TIMEOUT_MS = 30_000;
/** Until then no panel hears of a change. */
const PANEL_TIMEOUT_MS = 5000;

/** Changes with a commit, a checkout, a merge and the like. */
export function isGitStateMetadataPath(relativePath: string): boolean {
  const path = normaliseWatchPath(relativePath);
  return STATE_FILES.has(path) || STATE_FOLDERS.some((folder) => path.startsWith(folder));
}

/** The repository inside the folder to which the path belongs, such as a submodule. */
function innerRepository(folder: string, relativePath: string): string | null {
  const parts = relativePath.split('/').slice(0, -1);
  for (; parts.length > 0; parts.pop()) {
    const inner = parts.join('/');
    if (!parts.includes('.git') && hasGitEntry(join(folder, inner))) return inner;
  }
  return null;
}

/** Those of the paths that git lists, or listed until they went; all of them when it fails to tell. */
async function findKnown(gitPath: string, folder: string, paths: string[]): Promise<string[]> {
  const git = (args: string[], stdin?: string) =>
    runGitCommand(args, folder, { gitPath, stdin, timeoutMs: PANEL_TIMEOUT_MS });
  // One question: between two, a new file could be added, and stand in neither answer.
  const list = ['ls-files', '--cached', '--others', '--exclude-standard', '-z'];
  const listed = await git(['--literal-pathspecs', ...list, '--', ...paths]);
  if (listed.code !== 0) return paths;
  const files = listed.stdout.normalize().split('\0');
  const isListed = (path: string) => {
    const name = normaliseWatchPath(path).normalize();
    return files.some((file) => file === name || file.startsWith(`${name}/`));
  };
  const [known, others] = [paths.filter(isListed), paths.filter((path) => !isListed(path))];
  // A file that is gone stands in no list; it was relevant unless it was ignored.
  const gone = others.filter(
    (path) =>
      !existsSync(join(folder, path)) && !normaliseWatchPath(path).split('/').includes('.git'),
  );
  if (gone.length === 0) return known;
  const { stdout } = await git(['check-ignore', '-z', '--stdin'], gone.join('\0'));
  const ignored = stdout.split('\0');
  return [...known, ...gone.filter((path) => !ignored.includes(path))];
}

/** Of each checkout, the paths that git is asked about next. */
const questions = new Map<string, { paths: string[]; flight: ForcedSingleFlight<string[]> }>();

/**
 * Whether a change of this path can change what git says of the checkout. When git fails or takes too
 * long to tell, it can. An agent may change a thousand files in a second, and a git for each would hold
 * up this process: paths that come while git answers are asked about together.
 */
export async function isGitRelevantPath(
  gitPath: string,
  folder: string,
  relativePath: string,
): Promise<boolean> {
  if (isGitStateMetadataPath(relativePath)) return true;
  // An agent's file gets its own name as soon as it is whole.
  if (normaliseWatchPath(relativePath).startsWith('.git/') || isDraft(relativePath)) return false;
  const inner = innerRepository(folder, relativePath);
  if (inner) {
    return isGitRelevantPath(gitPath, join(folder, inner), relativePath.slice(inner.length + 1));
  }
  const key = `${gitPath}\0${folder}`;
  const own = questions.get(key) ?? { paths: [], flight: new ForcedSingleFlight() };
  questions.set(key, own);
  own.paths.push(relativePath);
  const known = await own.flight.run(true, () => findKnown(gitPath, folder, own.paths.splice(0)));
  if (!own.flight.current()) questions.delete(key);
  return known.includes(relativePath);
}

/** In the folder of a repository's own files. */
export const isLeftOutOfGitFolder: LeftOut = (path) =>
  !WATCHED_GIT_FOLDERS.includes(path.split(sep)[0] ?? '');

/** In a checkout: packages, what git ignores, and what is only git's own. */
export async function findLeftOutOfCheckout(
  gitPath: string,
  root: string,
  folders: readonly string[],
): Promise<LeftOut> {
  const named = folders.includes('') || folders.length > MOST_NAMED_FOLDERS ? [] : folders;
  const list = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z'];
  const isOnlyGits = folders.every((folder) => folder.split(sep)[0] === '.git');
  const { stdout } = isOnlyGits
    ? { stdout: '' }
    : await runGitCommand([...list, '--', ...named], root, {
        gitPath,
        maxBuffer: MAX_LIST_BYTES,
        timeoutMs: LIST_TIMEOUT_MS,
      });
  const ignored = new Set(
    stdout
      .split('\0')
      .filter((path) => path.endsWith('/'))
      .map((path) => path.slice(0, -1).replaceAll('/', sep)),
  );
  return (path) => {
    const parts = path.split(sep);
    if (parts[0] === '.git')
      return parts.length > 1 && isLeftOutOfGitFolder(parts.slice(1).join(sep));
    const name = parts.at(-1) ?? '';
    return name === 'node_modules' || name === '.git' || ignored.has(path);
  };
}
