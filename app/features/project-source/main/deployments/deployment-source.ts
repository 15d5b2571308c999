import type { ServiceRecord } from '../../../../shared/ipc-result';
import type { PublishedProject } from './published-project';
import type { DeploymentPublisherOptions } from './publisher-options';

/** The data that the steps of publishing a project share. */
export interface PublishContext {
  projectId: string;
  /** The real path of the folder to publish. */
  workspace: string;
  project: PublishedProject;
  accessToken: string;
  options: DeploymentPublisherOptions;
  signal?: AbortSignal;
  /** Throws if the user has canceled publishing, or if the folder is no longer registered. */
  assertCurrent: () => void;
}

/** The commit that the deployment service builds, and the repository that contains it. */
export interface DeploymentSource {
  branch: string;
  expected_sha: string;
  source_provider?: 'vostrel';
  repository_full_name?: string;
}

/** Requests the deployment, and returns the service's record of it. */
type SendDeployment = (source: DeploymentSource) => Promise<ServiceRecord>;

interface PublishedSource {
  /** The branch into which the published commit was merged. */
  branch: string;
  deployment: Promise<ServiceRecord>;
}

export type PublishFromGitHost = (
  publishing: PublishContext,
  send: SendDeployment,
) => Promise<PublishedSource>;
