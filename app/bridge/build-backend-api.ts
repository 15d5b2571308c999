/*
 * Combines three channel tables into one object: the backend functions at the top level, the other
 * two tables nested.
 */
import { backendChannels, sidecarChannels } from '../shared/channels/backend';
import { desktopSetupChannels } from '../shared/channels/desktop-setup';
import { buildChannelApi } from './channel-api';
import type { BridgeEndpoint } from './endpoint';

export function buildBackendApi(endpoint: BridgeEndpoint) {
  const sidecar = buildChannelApi(endpoint, sidecarChannels);
  return {
    ...buildChannelApi(endpoint, backendChannels),
    desktopSetup: buildChannelApi(endpoint, desktopSetupChannels),
    sidecar: {
      ...sidecar,
      // Must follow the spread to replace its function of the same name. Packs both ids into the
      // single object that is sent.
      settlePromptSubmission: (conversationId: string, clientMessageId: string) =>
        sidecar.settlePromptSubmission({ conversationId, clientMessageId }),
    },
  };
}
