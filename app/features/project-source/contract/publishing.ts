import { request } from '../../../shared/channels/channel';
import type { IpcResult, ServiceRecord } from '../../../shared/ipc-result';

interface PublishWorkspaceRequest {
  projectId: string;
  /** The folder whose work is to be published: the project's own, or a chat's worktree. */
  projectPath: string;
}

export type PublishWorkspaceResult = IpcResult<{
  runId: string;
  /** The deployment service's own record of the run. */
  deployment: ServiceRecord;
  /** For the user: what has not come along, and what to do. */
  notice?: string;
}>;

/** What a publish of the folder would do, before it does anything. */
export interface PublishOutlook {
  /** False where only the build can tell whether there is an app. */
  isApp: boolean;
  /** What will be committed, the first by their names, beginning with the user's own files; null for all files of a folder without git. */
  changes: { names: string[]; count: number } | null;
  /** They go to GitHub, too. */
  isSent: boolean;
  /** The branch into which the work goes from its own; null where it stands there. */
  mergesInto: string | null;
  /** Commits that a branch of the user's has and that one, or the host, lacks, by what they are called. */
  takesAlong: { branch: string; subjects: string[]; count: number } | null;
}

interface GitHubDeploymentRequest {
  projectId: string;
  repositoryFullName: string;
}

/** Bringing a checkout to the public. */
export const publishingChannels = {
  /** Answers once the deployment service has taken the run. */
  publishWorkspace: request<[request: PublishWorkspaceRequest], PublishWorkspaceResult>(
    'deployment:publish-current-workspace',
    1,
  ),
  /** Refuses what is no app. */
  lookBeforePublish: request<
    [projectPath: string, baseBranch: string | null, projectId: string],
    IpcResult<PublishOutlook>
  >('deployment:look-before-publish', 3),
  prepareGitHubDeployment: request<[request: GitHubDeploymentRequest], IpcResult>(
    'deployment:prepare-github-installation',
    1,
  ),
};
