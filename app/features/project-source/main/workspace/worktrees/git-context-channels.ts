/*
 * Connects the window's requests about git to the functions that answer them. Requests for a
 * single project folder share one wrapper, which validates the path, runs the operation on the
 * resolved folder and turns whatever is thrown into a failed result. Preparing a workspace and
 * moving a conversation get the whole request together with the services, so here only their
 * rejections are converted. The caller receives one function that covers the clean-ups of all
 * handlers.
 */
import { CleanUps } from '../../../../../../base/common/clean-ups';
import { getErrorMessage } from '../../../../../../base/common/message-of';
import { withProjectGitLock } from '../../../../../../base/node/git';
import type { IpcResult } from '../../../../../shared/ipc-result';
import type { ChannelRegistry, Unsubscribe } from '../../../../../shell';
import { PROJECT_SOURCE_IPC } from '../../../contract';
import { buildLocalContext } from '../git-context';
import { validateRegisteredProject } from '../validate-project';
import {
  listGitBranchesForProject,
  summarizeGitBranch,
  switchGitBranchForProject,
} from './branches';
import {
  type MoveServices,
  moveConversationToLocal,
  moveConversationToWorktree,
} from './move-conversation';
import { prepareExecutionWorkspace } from './prepare-workspace';
import { findUnmergedWork } from './unmerged-work';

/**
 * `as const` keeps `success` the literal false. Widened to boolean, the object would no longer fit
 * the failure side of IpcResult.
 */
const failed = (error: unknown) => ({ success: false as const, error: getErrorMessage(error) });

/** Lets the window read and switch branches, prepare worktrees, and move conversations between checkouts. */
export function setupGitContextIpc(channels: ChannelRegistry, services: MoveServices): Unsubscribe {
  // `describe` shapes only what is thrown. A path that fails validation is returned as it is and
  // never gets there.
  const inProject = async <Data extends object>(
    projectPath: string,
    operation: (folder: string) => Promise<Data>,
    describe = failed,
  ): Promise<IpcResult<Data>> => {
    try {
      const project = validateRegisteredProject(projectPath, services.isProjectRootRegistered);
      if (!project.success) return project;
      // Awaited inside the try, so that a rejected operation reaches the catch. The data is spread
      // beside the flag: `{ context }` becomes `{ success: true, context }`.
      return { success: true, ...(await operation(project.resolved)) };
    } catch (error) {
      return describe(error);
    }
  };

  const ipc = PROJECT_SOURCE_IPC;
  const cleanUps = new CleanUps();
  // The branch switch holds the project's git lock around validation and switch together, so both
  // see the folder in the same state.
  cleanUps.add(
    channels.handle(ipc.prepareWorkspace, (_sender, request) =>
      prepareExecutionWorkspace(request, services).catch(failed),
    ),
    channels.handle(ipc.gitContext, (_sender, path) =>
      inProject(
        path,
        async (folder) => ({ context: await buildLocalContext(folder) }),
        // Tells the window why git actions aren't possible in this repository.
        (error) => ({ ...failed(error), unsupportedReason: getErrorMessage(error) }),
      ),
    ),
    channels.handle(ipc.gitBranches, (_sender, path, query) =>
      inProject(path, (folder) => listGitBranchesForProject(folder, query)),
    ),
    channels.handle(ipc.gitSwitchBranch, (_sender, path, request) =>
      withProjectGitLock(path, () =>
        inProject(path, (folder) => switchGitBranchForProject(folder, request)),
      ),
    ),
    channels.handle(ipc.gitBranchSummary, (_sender, path, baseBranch) =>
      inProject(path, (folder) => summarizeGitBranch(folder, baseBranch)),
    ),
    channels.handle(ipc.gitUnmergedWork, (_sender, path, baseBranch, mergedHead) =>
      inProject(path, (folder) => findUnmergedWork(folder, baseBranch, mergedHead)),
    ),
    channels.handle(ipc.moveConversationToWorktree, (_sender, request) =>
      moveConversationToWorktree(request, services).catch(failed),
    ),
    channels.handle(ipc.moveConversationToLocal, (_sender, request) =>
      moveConversationToLocal(request, services).catch(failed),
    ),
  );
  // Handed over without being called: the handlers stay registered until the caller runs it.
  return cleanUps.run;
}
