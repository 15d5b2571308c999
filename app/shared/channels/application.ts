/*
 * Declares window requests for restarting the application, setting its theme source and opening a
 * URL; only the last returns data.
 */
import type { IpcResult } from '../ipc-result';
import { createRequestChannel } from './channel';

export const applicationChannels = {
  restart: createRequestChannel<[], void>('app:restart', 0),
  setThemeSource: createRequestChannel<[source: string], void>('theme:set-source', 1),
  openExternal: createRequestChannel<[url: string], IpcResult>('shell:open-external', 1),
};
