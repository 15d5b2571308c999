/*
 * Lets the window subscribe to changes of single files. A request resolves the path, checks it
 * against the allowed roots and watches the surrounding folder. Matching events go to the contents
 * that subscribed, until they unsubscribe, the watch stops or the returned function runs.
 */
import { realpath } from 'node:fs/promises';
import { basename, dirname, resolve } from 'node:path';
import { CleanUps } from '../../../../../base/common/clean-ups';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { type FileWatchEvent, fileWatchChannels } from '../../../../shared/channels/files';
import type { ChannelRegistry, Unsubscribe } from '../../../../shell';
import { isDirectoryAllowedByLiveRoot } from './allowed-roots';
import { watchFolder } from './folder-watch';
import { Subscriptions } from './subscriptions';

/** Handles the channels by which the window watches the files that it shows. */
export function setupFileWatchIpc(
  channels: ChannelRegistry,
  { getAllowedProjectRoots }: { getAllowedProjectRoots: () => Iterable<string> },
): Unsubscribe {
  const subscriptions = new Subscriptions<FileWatchEvent>('file-watch-', fileWatchChannels.changed);
  const cleanUps = new CleanUps();
  cleanUps.add(
    subscriptions.closeAll,
    channels.handle(fileWatchChannels.subscribe, async ({ contents }, path) => {
      try {
        // Links are resolved before the check, so that a link inside a project can't lead to a
        // file outside it. A missing file throws here and becomes a failed result.
        const file = await realpath(resolve(path));
        const isAllowed = await isDirectoryAllowedByLiveRoot(file, getAllowedProjectRoots());
        if (!isAllowed) {
          const error = `File watch path is outside registered project roots: ${path}`;
          return { success: false as const, error };
        }
        // Watches the file's folder. A watch on the file itself would end as soon as an editor replaces the file with a
        // new version.
        const folder = dirname(file);
        const subscriptionId = await subscriptions.open(contents, (subscription) =>
          watchFolder(folder, {
            onChange(name) {
              // Without a name, the change may concern this file, so it is reported too: a
              // needless event does less harm than a missed one.
              if (name === null || name === basename(file)) subscription.send({ kind: 'change' });
            },
            onStopped(error) {
              console.error(`File watch error for ${folder}:`, error);
              // Sent before closing, while the subscription can still deliver it.
              subscription.send({ kind: 'stopped', error: getErrorMessage(error) });
              subscription.close();
            },
          }),
        );
        return { success: true as const, subscriptionId };
      } catch (error) {
        return { success: false as const, error: getErrorMessage(error) };
      }
    }),
    channels.handle(fileWatchChannels.unsubscribe, (_sender, subscriptionId) => {
      subscriptions.close(subscriptionId);
      return { success: true };
    }),
  );
  return cleanUps.run;
}
