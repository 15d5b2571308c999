import type { ServiceRecord } from '../../../../shared/ipc-result';
import type { PublishedProject } from './published-project';
import type { DeploymentPublisherOptions } from './publisher-options';

/** One publish on its way. */
export interface Publishing {
  projectId: string;
  /** The real path of the folder whose work is published. */
  workspace: string;
  project: PublishedProject;
  accessToken: string;
  options: DeploymentPublisherOptions;
  signal?: AbortSignal;
  /** Fails once nobody may want it any more. */
  assertCurrent: () => void;
}

/** What the deployment service is asked to build. */
export interface DeploymentSource {
  branch: string;
  expected_sha: string;
  source_provider?: 'vostrel';
  repository_full_name?: string;
}

/** Asks for the deployment; answers the service's record of it. */
type SendDeployment = (source: DeploymentSource) => Promise<ServiceRecord>;

interface PublishedSource {
  /** The branch that has the work now. */
  branch: string;
  /** The request was sent while nothing could change the source. */
  deployment: Promise<ServiceRecord>;
}

export type PublishSource = (
  publishing: Publishing,
  send: SendDeployment,
) => Promise<PublishedSource>;
