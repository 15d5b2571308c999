/*
 * Connects IPC channels to git for the window's projects: one function registers the four channels
 * that read diffs, the other the two that stage and revert files. A request first passes the
 * project check, and only an admitted project's resolved path is handed on to git. The diff
 * channels share one wrapper that turns thrown errors into failed results, while the staging
 * channels pass on what the file actions return. Both functions collect their handlers in a
 * CleanUps and return its run function as the way to unsubscribe.
 */
import { CleanUps } from '../../../../../../base/common/clean-ups';
import { getErrorMessage } from '../../../../../../base/common/message-of';
import { explainGitError, getCheckoutRoot, hasGitEntry } from '../../../../../../base/node/git';
import type { IpcResult } from '../../../../../shared/ipc-result';
import type { ChannelRegistry, Unsubscribe } from '../../../../../shell';
import { PROJECT_SOURCE_IPC } from '../../../contract';
import type { AllowedRoot } from '../../files/allowed-roots';
import { type ProjectAdmission, validateRegisteredProject } from '../validate-project';
import { revertProjectFile, stageProjectFile } from './file-actions';
import { readGitDiff, readGitDiffFile, readGitDiffList, readGitDiffStatus } from './git-diffs';

type IsRegistered = (path: string) => boolean;

/**
 * Checks the registration first, so the disk is searched for a git entry only for an admitted
 * path. The search uses the checkout root, so a project that is a folder in a larger repository
 * passes too.
 */
function validateProjectPath(projectPath: unknown, isRegistered: IsRegistered): ProjectAdmission {
  const project = validateRegisteredProject(projectPath, isRegistered, true);
  if (!project.success || hasGitEntry(getCheckoutRoot(project.resolved))) return project;
  return { success: false, code: 'NOT_A_REPO', error: 'Not a git repository.' };
}

/** Lets the window read the changes in its projects. */
export function setupGitDiffIpc(
  channels: ChannelRegistry,
  isProjectRootRegistered: IsRegistered,
  getTrustedRoots: () => Iterable<AllowedRoot>,
): Unsubscribe {
  const read = async <Data extends object>(
    projectPath: unknown,
    failure: string,
    reader: (root: string, trustedRoots: Iterable<AllowedRoot>) => Promise<Data>,
  ): Promise<IpcResult<Data>> => {
    const project = validateProjectPath(projectPath, isProjectRootRegistered);
    if (!project.success) return project;
    try {
      // The trusted roots are asked for on each request, so a root added or withdrawn after setup
      // counts for the next one. The await has to stay inside the try, otherwise a rejected reader
      // would bypass the catch.
      return { success: true, ...(await reader(project.resolved, getTrustedRoots())) };
    } catch (error) {
      console.error(failure, error);
      const message = getErrorMessage(error) || 'Unknown error';
      return { success: false, error: await explainGitError(message, project.resolved) };
    }
  };

  const { gitDiff, gitDiffList, gitDiffFile, gitDiffStatus } = PROJECT_SOURCE_IPC;
  const cleanUps = new CleanUps();
  cleanUps.add(
    channels.handle(gitDiff, (_sender, project, mode) =>
      read(project, 'Failed to run git diff:', (root, roots) => readGitDiff(root, mode, roots)),
    ),
    channels.handle(gitDiffList, (_sender, project, mode) =>
      read(project, 'Failed to list git changes:', (root, roots) =>
        readGitDiffList(root, mode, roots),
      ),
    ),
    channels.handle(gitDiffFile, (_sender, project, path, mode, oldPath) =>
      read(project, 'Failed to run git diff for file:', (root, roots) =>
        readGitDiffFile(root, path, mode, roots, oldPath),
      ),
    ),
    channels.handle(gitDiffStatus, (_sender, project, path, mode) =>
      read(project, 'Failed to read git diff status for file:', (root, roots) =>
        readGitDiffStatus(root, path, mode, roots),
      ),
    ),
  );
  return cleanUps.run;
}

/** Lets the window stage or revert single files. */
export function setupGitActionsIpc(
  channels: ChannelRegistry,
  isProjectRootRegistered: IsRegistered,
): Unsubscribe {
  const admit = (projectPath: unknown) =>
    validateRegisteredProject(projectPath, isProjectRootRegistered, true);
  const cleanUps = new CleanUps();
  cleanUps.add(
    channels.handle(PROJECT_SOURCE_IPC.stageFile, async (_sender, projectPath, filePath) => {
      const project = admit(projectPath);
      // An exception from a file action isn't caught here: the path ../a makes the call reject
      // instead of returning a failed result.
      return project.success ? stageProjectFile(project.resolved, filePath) : project;
    }),
    channels.handle(PROJECT_SOURCE_IPC.revertFile, async (_sender, projectPath, filePath, mode) => {
      const project = admit(projectPath);
      return project.success ? revertProjectFile(project.resolved, filePath, mode) : project;
    }),
  );
  return cleanUps.run;
}
