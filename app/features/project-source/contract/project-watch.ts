import { createEventChannel, createRequestChannel } from '../../../shared/channels/channel';
import type { IpcResult } from '../../../shared/ipc-result';

export interface ProjectWatchEvent {
  subscriptionId: string;
  kind: 'change';
  /** The path relative to the project, with "/" as the separator. Null if the file watcher didn't report a path. */
  path: string | null;
}

/** Removes leading "./" and "/" and repeated slashes, so that paths from different watchers can be compared. */
export const normaliseWatchPath = (path: string): string =>
  path
    .replace(/^\.\/+/, '')
    .replace(/^\/+/, '')
    .replace(/\/{2,}/g, '/');

/** Channels that report changes in a project's files as they happen. */
export const projectWatchChannels = {
  projectWatchSubscribe: createRequestChannel<
    [projectPath: string],
    IpcResult<{ subscriptionId: string }>
  >('project-watch:subscribe', 1),
  projectWatchEvent: createEventChannel<ProjectWatchEvent>('project-watch:event'),
  projectWatchUnsubscribe: createRequestChannel<[subscriptionId: string], unknown>(
    'project-watch:unsubscribe',
    1,
  ),
};
