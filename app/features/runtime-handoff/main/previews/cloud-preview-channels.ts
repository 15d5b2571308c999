/*
 * Connects the window's preview requests to the cloud client and to the previews of this computer.
 * Starting in the cloud turns a local configuration into its portable form, and restoring turns a
 * portable one back and restarts the preview here. Errors from connecting, starting, restoring or
 * reading a snapshot become answers with `success: false`.
 */
import { CleanUps } from '../../../../../base/common/clean-ups';
import { getErrorMessage } from '../../../../../base/common/message-of';
import type { ChannelRegistry, Unsubscribe } from '../../../../shell';
import type { BrowserWorkspaceStateSnapshot } from '../../../browser-workspace/contract/browser-workspace';
import type { PreviewOperations } from '../../../browser-workspace/main/previews/preview-operations';
import {
  CLOUD_PREVIEW_IPC,
  type CloudPreviewRestoreAnswer,
  type CloudPreviewRestoreRequest,
  type CloudPreviewSnapshot,
  type CloudPreviewStartRequest,
} from '../../contract/runtime-handoff';
import type { CloudPreviewClient } from './cloud-preview-client';
import { discoverProjectPreview } from './discover-preview';
import { localFromPortable, portableFromLocal } from './portable-preview';

export interface LocalPreviews
  extends Pick<PreviewOperations, 'restartPreview' | 'stopPreview' | 'updatePreviewConfig'> {
  getState: (workspaceId: string) => Promise<BrowserWorkspaceStateSnapshot | null>;
}

/**
 * `as const` keeps the type of `success` at the literal `false`, so that callers can tell the
 * answers apart by that field.
 */
const refuse = (error: unknown) => ({ success: false as const, error: getErrorMessage(error) });

/**
 * Starts a chat's preview in the cloud. Uses the configuration in the cloud, or that of this computer if there is none.
 * With `useLocalConfig`, prefers the configuration of this computer.
 */
async function startCloudPreview(
  {
    conversationId,
    projectPath,
    workspaceId,
    previewConfig,
    useLocalConfig,
  }: CloudPreviewStartRequest,
  client: CloudPreviewClient,
  { getState }: LocalPreviews,
): Promise<CloudPreviewSnapshot> {
  const projectFolder = projectPath ?? '';
  // The request already contains the preferred configuration, so the cloud's snapshot isn't
  // needed.
  if (useLocalConfig && previewConfig) {
    return client.startPreview(conversationId, portableFromLocal(projectFolder, previewConfig));
  }
  const cloudPreview = await client.snapshot(conversationId);
  // The stored configuration is looked up only if the snapshot succeeded and shows none. A failed
  // snapshot doesn't tell whether the cloud has one. A blank project folder or a missing workspace
  // ID also rules the lookup out.
  const needsLocalConfig =
    cloudPreview.success && !cloudPreview.config && projectFolder.trim() && workspaceId;
  // A configuration in the request wins over the stored one.
  const localConfig =
    previewConfig ??
    (needsLocalConfig ? (await getState(workspaceId))?.previewConfig : null) ??
    null;
  const prefersLocalConfig = useLocalConfig && localConfig;
  // A running preview counts as configured even if the snapshot shows no configuration. With
  // `useLocalConfig` unset and the phase `running`, null is therefore sent, and the configuration
  // of this computer is ignored.
  const usesCloudConfig =
    !prefersLocalConfig &&
    cloudPreview.success &&
    (cloudPreview.config || cloudPreview.state?.phase === 'running');
  // If the request contains no configuration, the cloud service uses its own configuration.
  return client.startPreview(
    conversationId,
    usesCloudConfig ? null : portableFromLocal(projectFolder, localConfig),
  );
}

/** Starts the preview of a chat that has returned to this computer, with the configuration from the cloud. */
async function restoreLocalPreview(
  { workspaceId, projectPath, config }: CloudPreviewRestoreRequest,
  previews: LocalPreviews,
): Promise<CloudPreviewRestoreAnswer> {
  const previousState = await previews.getState(workspaceId);
  // Searches the project for a configuration only if neither the cloud nor this computer has one.
  const newConfig =
    config ?? (previousState?.previewConfig ? null : await discoverProjectPreview(projectPath));
  // A project without a preview isn't an error, so the answer is a success with `available:
  // false`.
  if (!newConfig && !previousState?.previewConfig) return { success: true, available: false };
  // Without a new configuration, the stored one stays as it is and the preview is only restarted.
  // Otherwise a running preview is stopped first, while its old configuration is still in place.
  if (newConfig) {
    if (previousState?.previewRuntime.phase === 'running') await previews.stopPreview(workspaceId);
    await previews.updatePreviewConfig(workspaceId, localFromPortable(projectPath, newConfig));
  }
  const state = await previews.restartPreview(workspaceId, {
    openBrowser: false,
    dependencyRoot: projectPath,
  });
  const { phase, expectedUrl, lastError } = state.previewRuntime;
  if (phase === 'running') {
    // Prefers the address that the running preview reports to the one in its configuration. Null
    // means that neither is known.
    const localUrl = expectedUrl ?? state.previewConfig?.expectedUrl ?? null;
    return { success: true, available: true, state, localUrl };
  }
  // `||` instead of `??`, so that an empty error text is replaced as well.
  const error = lastError || 'The local preview did not become ready.';
  return { success: false, available: true, state, error };
}

/** Handles the window's requests that concern previews in the cloud. */
export function setupCloudPreviewIpc(
  channels: ChannelRegistry,
  client: CloudPreviewClient,
  previews: LocalPreviews,
): Unsubscribe {
  const ipc = CLOUD_PREVIEW_IPC;
  const cleanUps = new CleanUps();
  cleanUps.add(
    channels.handle(ipc.connect, (_sender, { conversationId }) =>
      client
        .connect(conversationId)
        .then((connection) => ({ success: true as const, ...connection }), refuse),
    ),
    channels.handle(ipc.disconnect, async (_sender, conversationId) => {
      await client.disconnect(conversationId);
      return { success: true as const };
    }),
    channels.handle(ipc.start, (_sender, request) =>
      startCloudPreview(request, client, previews).catch(refuse),
    ),
    channels.handle(ipc.snapshot, (_sender, conversationId) =>
      client.snapshot(conversationId).catch(refuse),
    ),
    channels.handle(ipc.restoreLocal, (_sender, request) =>
      restoreLocalPreview(request, previews).catch(refuse),
    ),
  );
  // Hands the caller one function for removing the handlers that were added above.
  return cleanUps.run;
}
