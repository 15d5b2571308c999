/*
 * Maps each kind of empty state to a pair of SVG images, one for the light and one for the dark
 * theme. The type of the permitted kinds is derived from the map's keys, so adding an entry here
 * is enough to make a new kind available, and removing one turns its remaining uses into type
 * errors.
 */
import backgroundTasksDark from './artwork/background-tasks-dark.svg';
import backgroundTasksLight from './artwork/background-tasks-light.svg';
import browserDark from './artwork/browser-dark.svg';
import browserLight from './artwork/browser-light.svg';
import deploymentDark from './artwork/deployment-dark.svg';
import deploymentLight from './artwork/deployment-light.svg';
import diffDark from './artwork/diff-dark.svg';
import diffLight from './artwork/diff-light.svg';
import filesDark from './artwork/files-dark.svg';
import filesLight from './artwork/files-light.svg';
import genericErrorDark from './artwork/generic-error-dark.svg';
import genericErrorLight from './artwork/generic-error-light.svg';
import notificationDark from './artwork/notification-dark.svg';
import notificationLight from './artwork/notification-light.svg';
import subagentsDark from './artwork/subagents-dark.svg';
import subagentsLight from './artwork/subagents-light.svg';

/**
 * Shared by the keys `notification` and `notifications`, so that both show the same picture.
 */
const notification = { light: notificationLight, dark: notificationDark };

/** A square image for each theme. */
export const emptyStateArtwork = {
  browser: { light: browserLight, dark: browserDark },
  deployment: { light: deploymentLight, dark: deploymentDark },
  files: { light: filesLight, dark: filesDark },
  diff: { light: diffLight, dark: diffDark },
  subagents: { light: subagentsLight, dark: subagentsDark },
  'background-tasks': { light: backgroundTasksLight, dark: backgroundTasksDark },
  'generic-error': { light: genericErrorLight, dark: genericErrorDark },
  notification,
  notifications: notification,
};

export type EmptyStateKind = keyof typeof emptyStateArtwork;
