import { request } from '../../../shared/channels/channel';
import type { ServiceRecord } from '../../../shared/ipc-result';

const onRequest = (name: string) => request<[request: ServiceRecord], ServiceRecord>(name, 1);

/** Bringing a checkout to the public. */
export const publishingChannels = {
  publishWorkspace: onRequest('deployment:publish-current-workspace'),
  prepareGitHubDeployment: onRequest('deployment:prepare-github-installation'),
};
