import { createRequestChannel } from '../../../shared/channels/channel';
import type { IpcResult, ServiceRecord } from '../../../shared/ipc-result';

interface PublishWorkspaceRequest {
  projectId: string;
  /** The folder to publish: the project folder or a chat's worktree. */
  projectPath: string;
}

export type PublishWorkspaceResult = IpcResult<{
  runId: string;
  /** The deployment service's record of this deployment. */
  deployment: ServiceRecord;
  /** A message for the user about changes that weren't published, and what to do about them. */
  notice?: string;
}>;

/** A preview of what publishing the folder would do. */
export interface PublishPlan {
  /**
   * True if the folder is known to contain an app. If false, it may still contain one, which is only known after a
   * build.
   */
  isApp: boolean;
  /**
   * The changes that will be committed: some of the file names, starting with the user's own files, and the total
   * number. Null if the folder has no git repository, so that all its files get published.
   */
  changes: { names: string[]; count: number } | null;
  /** Whether the changes are also pushed to GitHub. */
  isSent: boolean;
  /**
   * The deployed branch into which publishing merges the commits. Null if that branch is checked out in the published
   * folder.
   */
  mergesInto: string | null;
  /** The user's own commits that publishing this chat would also publish. */
  takesAlong: { branch: string; subjects: string[]; count: number } | null;
}

interface GitHubDeploymentRequest {
  projectId: string;
  repositoryFullName: string;
}

/** Channels for publishing a checkout as a deployment. */
export const publishingChannels = {
  /** Publishes a folder, and returns as soon as the deployment service has accepted the request. */
  publishWorkspace: createRequestChannel<
    [request: PublishWorkspaceRequest],
    PublishWorkspaceResult
  >('deployment:publish-current-workspace', 1),
  /** Describes what publishing the folder would do. Fails if the folder contains no app. */
  lookBeforePublish: createRequestChannel<
    [projectPath: string, baseBranch: string | null, projectId: string],
    IpcResult<PublishPlan>
  >('deployment:look-before-publish', 3),
  prepareGitHubDeployment: createRequestChannel<[request: GitHubDeploymentRequest], IpcResult>(
    'deployment:prepare-github-installation',
    1,
  ),
};
