import { join, sep } from 'node:path';
import { CleanUps } from '../../../../../base/common/clean-ups';
import { messageOf } from '../../../../../base/common/message-of';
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
import { type LeftOut, watchFolderTree } from '../files/folder-tree-watch';
import { Subscriptions } from '../files/subscriptions';
import { asGitPath } from './diffs/relative-git-path';
import { findLeftOutOfCheckout, isGitRelevantPath, isLeftOutOfGitFolder } from './git-paths';
import { validateRegisteredProject } from './project-admission';

const MAX_PENDING_GIT_PATH_CHECKS = 32;
/** Matches files with ignore rules. After a change, other folders may have to be watched. */
const IGNORE_LISTS = /(?:^|\/)\.gitignore$|^\.git\/info\/exclude$/;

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
    const send = () => onChange(path);
    if (path === null) return send();
    const key = normaliseWatchPath(path);
    if (pendingPathChecks.has(key)) return;
    // If too many checks are in progress, reports the change unchecked instead of losing it.
    if (pendingPathChecks.size >= MAX_PENDING_GIT_PATH_CHECKS) return send();
    pendingPathChecks.add(key);
    try {
      if (await isGitRelevantPath(gitPath, rootPath, path)) send();
    } finally {
      pendingPathChecks.delete(key);
    }
  };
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
  const passOn = createRelevanceFilter(gitPath, rootPath, onChange);
  const watching = watchFolderTree(rootPath, {
    findLeftOut: (folders) => findLeftOutOfCheckout(gitPath, rootPath, folders),
    onChange(changed) {
      const path = changed && asGitPath(changed);
      // Changes may be reported before `watchFolderTree` has found all folders.
      if (path && IGNORE_LISTS.test(normaliseWatchPath(path))) {
        void watching.then((tree) => tree.refresh());
      }
      void passOn(path);
    },
  });
  cleanUps.add((await watching).close);

  // The git folder of a linked worktree is outside the worktree, so it is watched separately. The same applies to the
  // refs that all worktrees share.
  const gitFolder = findGitFolder(rootPath);
  if (gitFolder && gitFolder !== join(rootPath, '.git') && isFolder(gitFolder)) {
    const watchGit = async (folder: string, name: string, isLeftOut: LeftOut) => {
      const tree = await watchFolderTree(folder, {
        findLeftOut: async () => isLeftOut,
        onChange: (path) =>
          onChange(path === null ? '.git/HEAD' : normaliseWatchPath(asGitPath(join(name, path)))),
      }).catch(() => null);
      if (tree) cleanUps.add(tree.close);
    };
    await watchGit(gitFolder, '.git', isLeftOutOfGitFolder);
    // Watches the parent folder, because `refs/remotes` may not exist before the first fetch or push.
    const refs = join(await resolveCommonGitFolder(gitFolder), 'refs');
    await watchGit(refs, '.git/refs', (path) => path.split(sep)[0] !== 'remotes');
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
        return createIpcFailure(messageOf(error) || 'Failed to start watcher');
      }
    }),
    channels.handle(projectWatchUnsubscribe, (_sender, subscriptionId) => {
      subscriptions.close(subscriptionId);
      return { success: true };
    }),
  );
  return cleanUps.run;
}
