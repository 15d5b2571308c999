import type { BridgeEndpoint } from '../../../bridge/endpoint';
import { buildFamily } from '../../../bridge/family';
import { CLOUD_PREVIEW_IPC, RUNTIME_HANDOFF_IPC } from '../contract/runtime-handoff';

export function buildRuntimeHandoffApis(endpoint: BridgeEndpoint) {
  return {
    cloudPreview: buildFamily(endpoint, CLOUD_PREVIEW_IPC),
    runtimeHandoff: buildFamily(endpoint, RUNTIME_HANDOFF_IPC),
  };
}
