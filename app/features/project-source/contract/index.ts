import { branchChannels } from './branches';
import { checkoutChannels } from './checkouts';
import { custodyChannels } from './custody';
import { diffChannels } from './diffs';
import { gitActionChannels } from './git-actions';
import { githubChannels } from './github';
import { projectWatchChannels } from './project-watch';
import { publishingChannels } from './publishing';

/** Projects as git checkouts: all that the window asks of the main process about them. */
export const PROJECT_SOURCE_IPC = {
  ...checkoutChannels,
  ...custodyChannels,
  ...diffChannels,
  ...projectWatchChannels,
  ...branchChannels,
  ...gitActionChannels,
  ...publishingChannels,
  ...githubChannels,
};
