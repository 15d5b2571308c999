import { backendChannels, sidecarChannels } from '../shared/channels/backend';
import { desktopSetupChannels } from '../shared/channels/desktop-setup';
import type { BridgeEndpoint } from './endpoint';
import { buildFamily } from './family';

export function buildBackendApi(endpoint: BridgeEndpoint) {
  const sidecar = buildFamily(endpoint, sidecarChannels);
  return {
    ...buildFamily(endpoint, backendChannels),
    desktopSetup: buildFamily(endpoint, desktopSetupChannels),
    sidecar: {
      ...sidecar,
      settlePromptSubmission: (conversationId: string, clientMessageId: string) =>
        sidecar.settlePromptSubmission({ conversationId, clientMessageId }),
    },
  };
}
