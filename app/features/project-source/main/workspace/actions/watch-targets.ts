import { readFileSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { CleanUps } from '../../../../../../base/common/clean-ups';
import { hasGitEntry } from '../../../../../../base/node/git';
import { isFolder } from '../../../../../../base/node/is-folder';
import type { Unsubscribe } from '../../../../../shell';
import { watchFolderTree } from '../../files/folder-tree-watch';
import { watchFolder } from '../../files/folder-watch';

/** A folder in which git writes when a branch, the index or a ref changes. */
export interface GitActionWatchTarget {
  directoryPath: string;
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

/** Returns the folders in which git writes when a branch, the index or a ref of this checkout changes. */
function targetsOfGitFolder(gitFolder: string): GitActionWatchTarget[] {
  if (!isFolder(gitFolder)) return [];
  const targets: GitActionWatchTarget[] = [
    { directoryPath: gitFolder, filenames: GIT_ACTION_ROOT_FILENAMES },
  ];
  // Also watches the refs, which are stored in a folder that all worktrees of the repository share.
  const commonFolder = resolve(gitFolder, readText(join(gitFolder, 'commondir')));
  if (!isFolder(commonFolder)) return targets;
  if (commonFolder !== gitFolder) {
    targets.push({ directoryPath: commonFolder, filenames: ['packed-refs', 'refs'] });
  }
  const refs = join(commonFolder, 'refs');
  if (isFolder(refs)) targets.push({ directoryPath: refs, recursive: true });
  return targets;
}

export function gitActionWatchTargets(projectPath: string): GitActionWatchTarget[] {
  if (!hasGitEntry(projectPath)) return [];
  const gitEntry = join(projectPath, '.git');
  if (isFolder(gitEntry)) return targetsOfGitFolder(gitEntry);
  // In a linked worktree, `.git` is a file that names the git folder.
  const targets: GitActionWatchTarget[] = [{ directoryPath: projectPath, filenames: ['.git'] }];
  const gitFolder = /^gitdir:\s*(.+)$/is.exec(readText(gitEntry))?.[1];
  if (gitFolder) targets.push(...targetsOfGitFolder(resolve(projectPath, gitFolder)));
  return targets;
}

export const shouldRefreshForWatchTarget = (
  { filenames }: GitActionWatchTarget,
  changed: string | null,
): boolean => !filenames || changed === null || filenames.includes(basename(changed));

/** Calls `onChange` whenever git changes a branch, the index or a ref. Folders that can't be watched are skipped. */
export async function watchGitFiles(
  projectPath: string,
  onChange: () => void,
): Promise<Unsubscribe> {
  const cleanUps = new CleanUps();
  const watch = async (target: GitActionWatchTarget) => {
    const { directoryPath, recursive } = target;
    const onTargetChange = (name: string | null) => {
      if (shouldRefreshForWatchTarget(target, name)) onChange();
    };
    if (recursive) {
      const excludeNothing = async () => () => false;
      const tree = await watchFolderTree(directoryPath, {
        createExclusionFilter: excludeNothing,
        onChange: onTargetChange,
      });
      cleanUps.add(tree.close);
    } else {
      cleanUps.add(watchFolder(directoryPath, { onChange: onTargetChange, onStopped() {} }));
    }
  };
  await Promise.allSettled(gitActionWatchTargets(projectPath).map(watch));
  return cleanUps.run;
}
