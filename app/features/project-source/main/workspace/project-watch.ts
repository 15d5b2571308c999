import { join, sep } from 'node:path';
import { CleanUps } from '../../../../../base/common/clean-ups';
import { messageOf } from '../../../../../base/common/message-of';
import { commonGitFolderOf, gitFolderOf, resolvedGitPath } from '../../../../../base/node/git';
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
/** With another content, folders that were ignored may count. */
const IGNORE_LISTS = /(?:^|\/)\.gitignore$|^\.git\/info\/exclude$/;

export interface ProjectWatchOptions {
  isProjectRootRegistered: (path: string) => boolean;
  gitPath?: string;
}

/** A path below the project; null when the changed entry has no name. */
type ChangeListener = (path: string | null) => void;

/** Passes on what git would notice; one path is never asked about twice at once. */
function createFilter(gitPath: string, rootPath: string, onChange: ChangeListener) {
  const pendingPathChecks = new Set<string>();
  return async (path: string | null): Promise<void> => {
    const send = () => onChange(path);
    if (path === null) return send();
    const key = normaliseWatchPath(path);
    if (pendingPathChecks.has(key)) return;
    // Rather too much news than none.
    if (pendingPathChecks.size >= MAX_PENDING_GIT_PATH_CHECKS) return send();
    pendingPathChecks.add(key);
    try {
      if (await isGitRelevantPath(gitPath, rootPath, path)) send();
    } finally {
      pendingPathChecks.delete(key);
    }
  };
}

/** Tells of every change in a checkout that git would notice, also of those in git's own folder. */
export async function watchProject(
  rootPath: string,
  onChange: ChangeListener,
  gitPath = resolvedGitPath,
): Promise<Unsubscribe> {
  const cleanUps = new CleanUps();
  const passOn = createFilter(gitPath, rootPath, onChange);
  const watching = watchFolderTree(rootPath, {
    findLeftOut: (folders) => findLeftOutOfCheckout(gitPath, rootPath, folders),
    onChange(changed) {
      const path = changed && asGitPath(changed);
      // Changes are heard while the folders are still being found.
      if (path && IGNORE_LISTS.test(normaliseWatchPath(path))) {
        void watching.then((tree) => tree.refresh());
      }
      void passOn(path);
    },
  });
  cleanUps.add((await watching).close);

  // A linked worktree's own files of git lie elsewhere, and what it shares with the others in a third place.
  const gitFolder = gitFolderOf(rootPath);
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
    // Until the first push or fetch it has no folder for those of others.
    const refs = join(await commonGitFolderOf(gitFolder), 'refs');
    await watchGit(refs, '.git/refs', (path) => path.split(sep)[0] !== 'remotes');
  }
  return cleanUps.run;
}

/** Tells the window when something changes in a project that git would notice. */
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
