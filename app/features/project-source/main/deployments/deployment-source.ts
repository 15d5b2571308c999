import type { ServiceRecord } from '../../../../shared/ipc-result';
import type { PublishedProject } from './published-project';
import type { DeploymentPublisherOptions } from './publisher-options';

/** The data of one publish while it is running. */
export interface Publishing {
  projectId: string;
  /** The real path of the folder whose work is published. */
  workspace: string;
  project: PublishedProject;
  accessToken: string;
  options: DeploymentPublisherOptions;
  signal?: AbortSignal;
  /** Throws if the publish was canceled or its folder is no longer registered. */
  assertCurrent: () => void;
}

/** The source that the deployment service builds. */
export interface DeploymentSource {
  branch: string;
  expected_sha: string;
  source_provider?: 'vostrel';
  repository_full_name?: string;
}

/** Requests the deployment, and returns the service's record of it. */
type SendDeployment = (source: DeploymentSource) => Promise<ServiceRecord>;

interface PublishedSource {
  /** The branch into which the work was merged. */
  branch: string;
  /** The response to the request, which was sent while the source was locked against changes. */
  deployment: Promise<ServiceRecord>;
}

export type PublishSource = (
  publishing: Publishing,
  send: SendDeployment,
) => Promise<PublishedSource>;
