/*
 * Carries a chat's preview settings between this computer and the cloud. Settings read locally are
 * converted to a portable form with the project's path, and portable settings are converted back
 * with the path of the folder they are restored to. Settings captured from the cloud are returned
 * as the snapshot has them.
 */
import type { BrowserWorkspaceService } from '../../features/browser-workspace/main/browser-workspace-service';
import type { RuntimeHandoffIpcOptions } from '../../features/runtime-handoff/main/handoff-options';
import type { LocalPreviews } from '../../features/runtime-handoff/main/previews/cloud-preview-channels';
import type { CloudPreviewClient } from '../../features/runtime-handoff/main/previews/cloud-preview-client';
import {
  localFromPortable,
  portableFromLocal,
} from '../../features/runtime-handoff/main/previews/portable-preview';

export function getLocalPreviews({ getState, previews }: BrowserWorkspaceService): LocalPreviews {
  // The functions are taken off their object and called without it, so they must not rely on
  // `this`.
  const { restartPreview, stopPreview, updatePreviewConfig } = previews;
  return { getState, restartPreview, stopPreview, updatePreviewConfig };
}

type PreviewSettingsTransfer = Pick<
  RuntimeHandoffIpcOptions,
  'captureLocalPreviewConfig' | 'captureCloudPreviewConfig' | 'restoreLocalPreviewConfig'
>;

/** Returns functions that copy the settings of a chat's preview when the chat moves to the cloud or back. */
export function createPreviewSettingsTransfer(
  localBrowserWorkspaces: BrowserWorkspaceService,
  cloudPreviews: Pick<CloudPreviewClient, 'snapshot'>,
): PreviewSettingsTransfer {
  const { stopPreview, updatePreviewConfig } = getLocalPreviews(localBrowserWorkspaces);
  // Renamed because it is used here for the workspace it returns. It is still the call that
  // prepares a chat for a handoff, not a plain read.
  const { prepareConversationHandoff: getWorkspace } = localBrowserWorkspaces.conversations;
  return {
    async captureLocalPreviewConfig(conversationId, projectPath) {
      const workspace = await getWorkspace(conversationId, projectPath);
      return portableFromLocal(projectPath, workspace.previewConfig);
    },
    async captureCloudPreviewConfig(conversationId) {
      const snapshot = await cloudPreviews.snapshot(conversationId);
      // A chat without preview settings gives null, while a failed snapshot throws. The caller can
      // thus tell “nothing to copy” from “could not be read” and doesn't drop settings by mistake.
      if (snapshot.success) return snapshot.config ?? null;
      throw new Error(
        snapshot.error || 'Could not preserve the cloud preview configuration. Retry Work locally.',
      );
    },
    async restoreLocalPreviewConfig(conversationId, projectPath, config) {
      const { workspaceId } = await getWorkspace(conversationId, projectPath);
      // Stops the preview before its settings are replaced. If stopping fails, the old settings
      // stay in place.
      await stopPreview(workspaceId);
      await updatePreviewConfig(workspaceId, localFromPortable(projectPath, config));
    },
  };
}
