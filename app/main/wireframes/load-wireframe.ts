/*
 * Asks the agent runtime for a wireframe's HTML and turns its reply into an IPC result. The
 * backend is looked up for each request, so a loader created before the backend exists still works
 * later. No client, a reply of another kind and a reported error each become a failure with a
 * message.
 */
import type {
  WireframePreviewDescription,
  WireframePreviewRequest,
} from '../../shared/channels/wireframe-preview';
import { createIpcFailure } from '../../shared/ipc-failure';
import type { IpcResult } from '../../shared/ipc-result';
import type { Backend } from '../backend/backend';
import { getReadySidecarClient } from '../backend/ready-sidecar-client';

export type LoadWireframe = (
  request: WireframePreviewRequest,
) => Promise<IpcResult<WireframePreviewDescription & { html: string }>>;

/** Returns a function that loads a wireframe from the agent runtime. If the runtime is still starting, it waits. */
export const createWireframeLoader =
  (getBackend: () => Backend | null): LoadWireframe =>
  async (request) => {
    // A failed start is treated like a missing backend: both give null and the same message.
    const client = await getReadySidecarClient(getBackend(), 'wireframe-preview', {
      waitsForStart: true,
    }).catch(() => null);
    if (!client) return createIpcFailure('Wireframe preview capability is unavailable.');
    const { outcome } = await client.executeToolRequest({
      toolCallId: `wireframe_preview_${Date.now()}`,
      params: {
        $case: 'wireframePreview',
        wireframePreview: {
          projectPath: request.projectPath,
          scopeId: request.scopeId ?? '',
          artifactId: request.artifactId ?? '',
          path: request.path,
          expectedRevision: request.expectedRevision ?? 0,
          expectedContentHash: request.expectedContentHash ?? '',
        },
      },
    });
    // Also covers a reply without any outcome, and narrows the type for the lines below.
    if (outcome?.$case !== 'wireframePreview') {
      return createIpcFailure('Wireframe preview returned an unexpected result.');
    }
    const { success, html, ref, error } = outcome.wireframePreview;
    // Uses `||` so that an empty message falls back to the code. If both are missing, the caller
    // has to supply a text.
    if (!success) return createIpcFailure(error?.message || error?.code || '');
    const { title, revision, contentHash } = ref ?? {};
    return { success, html, title, revision, contentHash };
  };
