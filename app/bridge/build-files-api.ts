/*
 * Adds one function of the application table and a file watch to the functions of the file
 * channels.
 */
import { applicationChannels } from '../shared/channels/application';
import { type FileWatchEvent, fileChannels, fileWatchChannels } from '../shared/channels/files';
import { buildChannelApi } from './channel-api';
import type { BridgeEndpoint } from './endpoint';
import { watch } from './watch-subscription';

export function buildFilesApi(endpoint: BridgeEndpoint) {
  return {
    ...buildChannelApi(endpoint, fileChannels),
    ...buildChannelApi(endpoint, { openExternal: applicationChannels.openExternal }),
    // Resolves only after the main process has accepted the subscription, and passes on only
    // events with that subscription's id.
    watchFile: (path: string, onChange: (event: FileWatchEvent) => void) =>
      watch(endpoint, fileWatchChannels, path, `Failed to watch file: ${path}`, onChange),
  };
}
