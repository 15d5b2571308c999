/*
 * Derives the cloud preview and runtime handoff APIs from their channel contracts.
 */
import { buildChannelApi } from '../../../bridge/channel-api';
import type { BridgeEndpoint } from '../../../bridge/endpoint';
import { CLOUD_PREVIEW_IPC, RUNTIME_HANDOFF_IPC } from '../contract/runtime-handoff';

/**
 * Both APIs share the caller's endpoint; none is created here.
 */
export function buildRuntimeHandoffApis(endpoint: BridgeEndpoint) {
  return {
    cloudPreview: buildChannelApi(endpoint, CLOUD_PREVIEW_IPC),
    runtimeHandoff: buildChannelApi(endpoint, RUNTIME_HANDOFF_IPC),
  };
}
