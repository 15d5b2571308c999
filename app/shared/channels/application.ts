import type { IpcResult } from '../ipc-result';
import { request } from './channel';

export const applicationChannels = {
  restart: request<[], void>('app:restart', 0),
  setThemeSource: request<[source: string], void>('theme:set-source', 1),
  openExternal: request<[url: string], IpcResult>('shell:open-external', 1),
};
