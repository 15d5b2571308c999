/*
 * Registers the handlers for the window's requests about the agent runtime, provider keys, project
 * files and session IDs, and returns a function that removes them. The runtime can come and go
 * while the handlers stay registered, so they look it up through getBackend at each request.
 * Permission, conversation and task channels are set up by separate functions, which get the local
 * `handle` so that their handlers are removed together with the others. Tool and session requests
 * report a missing runtime in their result, while invalid key and file requests throw.
 */
import { CleanUps } from '../../../base/common/clean-ups';
import {
  MAX_PREVIEW_BYTES,
  readOpenedFileBytes,
  withAllowedProjectFile,
} from '../../features/project-source/main/files/allowed-file';
import type { AllowedRoot } from '../../features/project-source/main/files/allowed-roots';
import { overwriteOpenedFile } from '../../features/project-source/main/files/overwrite-file';
import { type BackendStatus, backendChannels } from '../../shared/channels/backend';
import { credentialChannels, type ProviderId } from '../../shared/channels/credentials';
import { fileChannels } from '../../shared/channels/files';
import { sessionChannels } from '../../shared/channels/session';
import { toIpcFailure } from '../../shared/ipc-failure';
import type { ServiceRecord } from '../../shared/ipc-result';
import type { ChannelRegistry } from '../../shell';
import { PROVIDERS } from '../credentials/stored-provider-file';
import { createFailureResult, getReadyBackend } from './channels/channel-results';
import {
  type ConversationChannelOptions,
  handleConversationChannels,
} from './channels/conversation-channels';
import {
  handlePermissionChannels,
  type PermissionChannelOptions,
} from './channels/permission-channels';
import { handleTaskChannels, type TaskChannelOptions } from './channels/task-channels';
import type { DesktopTools } from './desktop-tools';
import { getReadySidecarClient } from './ready-sidecar-client';
import { validateProviderKey } from './validate-provider-key';

/**
 * Combines the options of the three channel groups, so that the same object can be passed on to
 * each of them.
 */
export interface MainBackendIpcOptions
  extends PermissionChannelOptions,
    ConversationChannelOptions,
    TaskChannelOptions {
  getStatus: () => BackendStatus;
  /**
   * Called again for each file request, so a change of the project folders applies from the next
   * request on.
   */
  getAllowedProjectRoots: () => Iterable<AllowedRoot>;
  createDesktopToolDefinitions: DesktopTools['createDesktopToolDefinitions'];
  /** Returns the saved API key of a provider, or null if there is none. Rejects if the user is signed out. */
  getSavedProviderCredential?: (provider: ProviderId) => Promise<string | null>;
}

/** Handles all requests from the window to the agent runtime. They are answered even if no runtime is available. */
export function setupMainBackendIpc(
  channels: ChannelRegistry,
  options: MainBackendIpcOptions,
): () => void {
  const { getBackend, hostCommands } = options;
  const cleanUps = new CleanUps();
  // Has the signature of channels.handle but also remembers how to remove the handler. A handler
  // registered directly on `channels` would outlive the clean-up.
  const handle: ChannelRegistry['handle'] = (channel, handler) => {
    const remove = channels.handle(channel, handler);
    cleanUps.add(remove);
    return remove;
  };

  handle(backendChannels.getStatus, options.getStatus);

  handle(backendChannels.getTools, async () => {
    if (!getReadyBackend(getBackend()))
      return { ...createFailureResult('Backend not ready'), tools: [] };
    // Stays outside the `try` block: if this fails, there is no list to fall back to and the
    // request is rejected.
    const desktopTools: ServiceRecord[] = (await options.createDesktopToolDefinitions()).map(
      (definition) => ({ ...definition }),
    );
    try {
      // Looks up the runtime again, because it may have changed while the definitions were being
      // created.
      const client = await getReadySidecarClient(getBackend(), 'tool-catalog');
      return { success: true, tools: [...desktopTools, ...(await client.describeTools())] };
    } catch (error) {
      // The window still gets the desktop tools, along with the reason why the runtime's tools are
      // absent.
      return { ...toIpcFailure(error, 'Local sidecar is not ready'), tools: desktopTools };
    }
  });

  handle(credentialChannels.validateProvider, async (_sender, request) => {
    // The saved key is used by default only if the request has no key: { provider } gives useSaved
    // = true, and { provider, apiKey: 'k' } gives false. A missing request is treated as an empty
    // one and fails at the provider check.
    const { apiKey, useSaved = apiKey === undefined } = request ?? {};
    const provider = PROVIDERS.find((candidate) => candidate === request?.provider);
    if (!provider) throw new Error('A supported provider is required');
    if (apiKey !== undefined && typeof apiKey !== 'string') {
      throw new Error('apiKey must be a string');
    }
    if (typeof useSaved !== 'boolean') throw new Error('useSaved must be a boolean');
    // A key in the request takes precedence even if useSaved is true; the saved key isn't even
    // read then.
    const saved =
      apiKey === undefined && useSaved && (await options.getSavedProviderCredential?.(provider));
    // `saved` is false, undefined or null if no saved key was wanted, can be looked up or exists.
    // All three become an empty string.
    return validateProviderKey(getBackend(), provider, apiKey ?? (saved || ''));
  });

  handlePermissionChannels(handle, options);
  handleConversationChannels(handle, options);
  handleTaskChannels(handle, getBackend, options);

  // Reads from the file that is already open instead of opening the path a second time. Files are
  // limited to MAX_PREVIEW_BYTES, and their bytes are decoded as UTF-8.
  handle(fileChannels.readFile, (_sender, path) =>
    withAllowedProjectFile(
      path,
      options.getAllowedProjectRoots(),
      { maxBytes: MAX_PREVIEW_BYTES },
      async (file) => (await readOpenedFileBytes(file)).toString(),
    ),
  );
  handle(fileChannels.writeFile, (_sender, path, content) => {
    // The declared type isn't enforced at run time for values from the window. The check comes
    // before the file is opened, so a wrong value leaves it untouched.
    if (typeof content !== 'string') throw new Error('Only text can be written to a file');
    return withAllowedProjectFile(
      path,
      options.getAllowedProjectRoots(),
      { writable: true },
      (file) => overwriteOpenedFile(file, content),
    );
  });

  handle(sessionChannels.getId, () => {
    // A missing runtime and a runtime without session storage give the same failure result.
    const storage = getBackend()?.getSessionStorage();
    return storage
      ? { success: true as const, sessionId: storage.getSessionId() }
      : { ...createFailureResult('Session not available'), sessionId: null };
  });
  handle(sessionChannels.getMachineId, () => {
    const storage = getBackend()?.getSessionStorage();
    return storage
      ? { success: true as const, machineId: storage.getMachineId() }
      : { ...createFailureResult('Session storage not available'), machineId: null };
  });

  // Disposes of the host commands first, then removes the handlers, including those of the three
  // channel groups.
  return () => {
    hostCommands.dispose();
    cleanUps.run();
  };
}
