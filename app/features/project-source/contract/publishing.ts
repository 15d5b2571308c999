import { request } from '../../../shared/channels/channel';
import type { IpcResult, ServiceRecord } from '../../../shared/ipc-result';

interface PublishWorkspaceRequest {
  projectId: string;
  /** The folder whose work gets published: the project folder or a chat's worktree. */
  projectPath: string;
}

export type PublishWorkspaceResult = IpcResult<{
  runId: string;
  /** The deployment service's record of this deployment. */
  deployment: ServiceRecord;
  /** A message for the user about work that wasn't published, and what to do about it. */
  notice?: string;
}>;

/** What would happen if the folder were published now. */
export interface PublishOutlook {
  /** Whether the folder contains an app. False if only the build can tell. */
  isApp: boolean;
  /**
   * What will be committed: the first file names, starting with the user's own files, and the total number. Null if the
   * folder has no git repository, so that all its files get published.
   */
  changes: { names: string[]; count: number } | null;
  /** Whether the changes are also sent to GitHub. */
  isSent: boolean;
  /** The branch that the work gets merged into; null if that branch is already checked out. */
  mergesInto: string | null;
  /** Commits of the user's branch that get published along with the work: the first subjects, and the total number. */
  takesAlong: { branch: string; subjects: string[]; count: number } | null;
}

interface GitHubDeploymentRequest {
  projectId: string;
  repositoryFullName: string;
}

/** Channels for publishing a checkout as a deployment. */
export const publishingChannels = {
  /** Publishes a folder's work, and returns once the deployment service has accepted it. */
  publishWorkspace: request<[request: PublishWorkspaceRequest], PublishWorkspaceResult>(
    'deployment:publish-current-workspace',
    1,
  ),
  /** Describes what publishing the folder would do. Fails if the folder contains no app. */
  lookBeforePublish: request<
    [projectPath: string, baseBranch: string | null, projectId: string],
    IpcResult<PublishOutlook>
  >('deployment:look-before-publish', 3),
  prepareGitHubDeployment: request<[request: GitHubDeploymentRequest], IpcResult>(
    'deployment:prepare-github-installation',
    1,
  ),
};
