import { join, sep } from 'node:path';
import { CleanUps } from '../../../../../base/common/clean-ups';
import { getErrorMessage } from '../../../../../base/common/message-of';
import {
  findGitFolder,
  resolveCommonGitFolder,
  resolvedGitPath,
} from '../../../../../base/node/git';
import { isFolder } from '../../../../../base/node/is-folder';
import { createIpcFailure } from '../../../../shared/ipc-failure';
import type { ChannelRegistry, Unsubscribe } from '../../../../shell';
import { PROJECT_SOURCE_IPC } from '../../contract';
import { normaliseWatchPath } from '../../contract/project-watch';
import { type IsExcludedFolder, watchFolderTree } from '../files/folder-tree-watch';
import { Subscriptions } from '../files/subscriptions';
import { toGitPath } from './diffs/relative-git-path';
import { createCheckoutWatchFilter, isGitRelevantPath, isUnwatchedGitSubfolder } from './git-paths';
import { validateRegisteredProject } from './validate-project';

const MAX_PENDING_GIT_PATH_CHECKS = 32;
const IGNORE_RULE_FILES = /(?:^|\/)\.gitignore$|^\.git\/info\/exclude$/;

export interface ProjectWatchOptions {
  isProjectRootRegistered: (path: string) => boolean;
  gitPath?: string;
}

/** Called with the changed path, relative to the project, or with null if the path isn't known. */
type ChangeListener = (path: string | null) => void;

/**
 * Returns a listener that calls `onChange` only for changes that can affect the git status. While a path is being
 * checked, further changes to it are skipped.
 */
function createRelevanceFilter(gitPath: string, rootPath: string, onChange: ChangeListener) {
  const pendingPathChecks = new Set<string>();
  return async (path: string | null): Promise<void> => {
    if (path === null) {
      onChange(null);
      return;
    }
    const key = normaliseWatchPath(path);
    if (pendingPathChecks.has(key)) return;
    // Too many path checks are pending, so report this change unchecked rather than risk missing it.
    if (pendingPathChecks.size >= MAX_PENDING_GIT_PATH_CHECKS) {
      onChange(path);
      return;
    }
    pendingPathChecks.add(key);
    try {
      const isRelevant = await isGitRelevantPath(gitPath, rootPath, path);
      if (isRelevant) onChange(path);
    } finally {
      pendingPathChecks.delete(key);
    }
  };
}

/**
 * Watches git's files of a linked worktree, which are outside the worktree. Reports their paths as if they were in the
 * `.git` folder.
 */
async function watchSeparateGitFolder(
  gitFolder: string,
  onChange: ChangeListener,
  cleanUps: CleanUps,
): Promise<void> {
  const watchTree = async (folder: string, reportedAs: string, isExcluded: IsExcludedFolder) => {
    const tree = await watchFolderTree(folder, {
      createExclusionFilter: async () => isExcluded,
      onChange(path) {
        // The file watcher sometimes gives no file name. Report HEAD then, because it may have changed.
        const reportedPath = path === null ? '.git/HEAD' : toGitPath(join(reportedAs, path));
        onChange(normaliseWatchPath(reportedPath));
      },
    }).catch(() => null);
    if (tree) cleanUps.add(tree.close);
  };
  await watchTree(gitFolder, '.git', isUnwatchedGitSubfolder);
  // Watches `refs`, because `refs/remotes` may not exist before the first fetch or push. All worktrees of a repository
  // share this folder.
  const refs = join(await resolveCommonGitFolder(gitFolder), 'refs');
  await watchTree(refs, '.git/refs', (path) => path.split(sep)[0] !== 'remotes');
}

/**
 * Calls `onChange` for each change that can affect the git status of a checkout, including those in its `.git` folder.
 */
export async function watchProject(
  rootPath: string,
  onChange: ChangeListener,
  gitPath = resolvedGitPath,
): Promise<Unsubscribe> {
  const cleanUps = new CleanUps();
  const reportIfRelevant = createRelevanceFilter(gitPath, rootPath, onChange);
  const watching = watchFolderTree(rootPath, {
    createExclusionFilter: (folders) => createCheckoutWatchFilter(gitPath, rootPath, folders),
    onChange(changedPath) {
      const path = changedPath && toGitPath(changedPath);
      if (path && IGNORE_RULE_FILES.test(normaliseWatchPath(path))) {
        void watching.then((tree) => tree.refresh());
      }
      void reportIfRelevant(path);
    },
  });
  const projectTree = await watching;
  cleanUps.add(projectTree.close);

  const gitFolder = findGitFolder(rootPath);
  const isSeparate = gitFolder && gitFolder !== join(rootPath, '.git');
  if (isSeparate && isFolder(gitFolder)) {
    await watchSeparateGitFolder(gitFolder, onChange, cleanUps);
  }
  return cleanUps.run;
}

/** Lets the window subscribe to changes in a project that are relevant for git. */
export function setupProjectWatchIpc(
  channels: ChannelRegistry,
  { isProjectRootRegistered, gitPath = resolvedGitPath }: ProjectWatchOptions,
): Unsubscribe {
  const { projectWatchSubscribe, projectWatchUnsubscribe, projectWatchEvent } = PROJECT_SOURCE_IPC;
  const subscriptions = new Subscriptions('project-watch-', projectWatchEvent);
  const cleanUps = new CleanUps();
  cleanUps.add(
    subscriptions.closeAll,
    channels.handle(projectWatchSubscribe, async ({ contents }, projectPath) => {
      try {
        const project = validateRegisteredProject(projectPath, isProjectRootRegistered, true);
        if (!project.success) return createIpcFailure(project.error);
        const subscriptionId = await subscriptions.open(contents, (subscription) =>
          watchProject(
            project.resolved,
            (path) => subscription.send({ kind: 'change', path }),
            gitPath,
          ),
        );
        return { success: true, subscriptionId };
      } catch (error) {
        return createIpcFailure(getErrorMessage(error) || 'Failed to start watcher');
      }
    }),
    channels.handle(projectWatchUnsubscribe, (_sender, subscriptionId) => {
      subscriptions.close(subscriptionId);
      return { success: true };
    }),
  );
  return cleanUps.run;
}
