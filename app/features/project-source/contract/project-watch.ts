import { event, request } from '../../../shared/channels/channel';
import type { IpcResult } from '../../../shared/ipc-result';

export interface ProjectWatchEvent {
  subscriptionId: string;
  kind: 'change';
  /** Relative to the project, as git names it; null when the changed entry has no name. */
  path: string | null;
}

/** The same text for the same path, however a watcher wrote it. */
export const normaliseWatchPath = (path: string): string =>
  path
    .replace(/^\.\/+/, '')
    .replace(/^\/+/, '')
    .replace(/\/{2,}/g, '/');

/** Changes on disk, as they happen. */
export const projectWatchChannels = {
  projectWatchSubscribe: request<[projectPath: string], IpcResult<{ subscriptionId: string }>>(
    'project-watch:subscribe',
    1,
  ),
  projectWatchEvent: event<ProjectWatchEvent>('project-watch:event'),
  projectWatchUnsubscribe: request<[subscriptionId: string], unknown>(
    'project-watch:unsubscribe',
    1,
  ),
};
