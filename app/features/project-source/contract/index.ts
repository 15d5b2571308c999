import { branchChannels } from './branches';
import { checkoutChannels } from './checkouts';
import { custodyChannels } from './custody';
import { diffChannels } from './diffs';
import { gitActionChannels } from './git-actions';
import { githubChannels } from './github';
import { projectWatchChannels } from './project-watch';
import { publishingChannels } from './publishing';

/** All channels on which the window asks the main process about projects and their git repositories. */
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
