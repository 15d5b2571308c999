import { readFileSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { hasGitEntry } from '../../../../../../base/node/git';
import { isFolder } from '../../../../../../base/node/is-folder';

/** A folder in which git writes when branch, index or refs change. */
export interface GitActionWatchTarget {
  directoryPath: string;
  /** Only changes of these entries count. */
  filenames?: string[];
  recursive?: true;
}

const GIT_ACTION_ROOT_FILENAMES = [
  'HEAD',
  'index',
  'packed-refs',
  'MERGE_HEAD',
  'CHERRY_PICK_HEAD',
  'REVERT_HEAD',
  'BISECT_LOG',
  'FETCH_HEAD',
];

const readText = (path: string): string => {
  try {
    return readFileSync(path, 'utf8').trim();
  } catch {
    return '';
  }
};

function targetsOfGitFolder(gitFolder: string): GitActionWatchTarget[] {
  if (!isFolder(gitFolder)) return [];
  const targets: GitActionWatchTarget[] = [
    { directoryPath: gitFolder, filenames: GIT_ACTION_ROOT_FILENAMES },
  ];
  // Worktrees share their refs.
  const common = resolve(gitFolder, readText(join(gitFolder, 'commondir')));
  if (!isFolder(common)) return targets;
  if (common !== gitFolder) {
    targets.push({ directoryPath: common, filenames: ['packed-refs', 'refs'] });
  }
  const refs = join(common, 'refs');
  if (isFolder(refs)) targets.push({ directoryPath: refs, recursive: true });
  return targets;
}

export function gitActionWatchTargets(projectPath: string): GitActionWatchTarget[] {
  if (!hasGitEntry(projectPath)) return [];
  const entry = join(projectPath, '.git');
  if (isFolder(entry)) return targetsOfGitFolder(entry);
  const [, gitFolder] = /^gitdir:\s*(.+)$/is.exec(readText(entry)) ?? [];
  return [
    { directoryPath: projectPath, filenames: ['.git'] },
    ...(gitFolder ? targetsOfGitFolder(resolve(projectPath, gitFolder)) : []),
  ];
}

export const shouldRefreshForWatchTarget = (
  { filenames }: GitActionWatchTarget,
  changed: string | null,
): boolean => !filenames || changed === null || filenames.includes(basename(changed));
