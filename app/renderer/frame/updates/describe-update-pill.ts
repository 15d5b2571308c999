/*
 * Turns the updater's state and the last action's error into everything the update button shows:
 * its look, icon, text, tooltip and click action. The status picks the case, and a failure changes
 * the result within it. The function is pure, so the same input gives the same description, and
 * null means that no button is drawn.
 */
import type { AppUpdateState } from '../../../shared/channels/updates';
import type { UpdateStatus } from './update-status';

export interface UpdatePillContent {
  look: 'ready' | 'busy' | 'error' | 'checking';
  glyph: 'ring' | 'retry' | 'download' | 'install' | 'warning';
  /** The button's text, or null if the icon is sufficient. */
  label: string | null;
  tooltip: string;
  /** What happens when the user clicks the button. Null if the user can only wait. */
  action: 'check' | 'download' | 'restart' | null;
}

/**
 * Only these codes turn a downloaded update into a failed installation. Any other code leaves the
 * normal "Install" button, unless an action has failed.
 */
const INSTALL_ERRORS = ['update_recovered_previous_attempt', 'update_install_start_failed'];
const DOWNLOAD_ERRORS = ['update_download_failed', 'update_download_stalled'];

/**
 * Stays null without progress, which callers must keep apart from 0, a valid percentage. Rounds
 * first and then limits the result to 0–100: 37.4 becomes 37, and 120 becomes 100.
 */
const percentOf = ({ progress }: AppUpdateState) =>
  progress && Math.min(100, Math.max(0, Math.round(progress.percent)));

/** Describes the button for the current state of an update. Returns null if there is nothing to show. */
export function describeUpdatePill({ state, actionError }: UpdateStatus): UpdatePillContent | null {
  const { status, message } = state;
  // An action error counts as a failure whatever the codes are. A state without an error is looked
  // up as '', which is in neither list.
  const hasFailed = (codes: string[]) =>
    actionError !== null || codes.includes(state.error?.code ?? '');
  // The action's error takes precedence over the state's. `failed` ends it with a period if it
  // lacks closing punctuation, so that the next sentence can follow.
  const reason = actionError ?? state.error?.message ?? '';
  /** Describes a failure, followed by its reason if there is one. */
  const failed = (failedAction: string) =>
    reason ? `${failedAction} ${/[.!?]$/.test(reason) ? reason : `${reason}.`}` : failedAction;
  const attention = 'Update needs your attention.';
  // Replaces the usual tooltip with a general request for attention once an action has failed,
  // because that text would suggest that all is well.
  const say = (text: string) => (actionError === null ? text : attention);
  // Prefers the version that is already on disk, since that is the one an installation would use.
  const version = state.downloadedVersion ?? state.availableVersion;
  const named = (verb: string) =>
    version ? `${verb} Vostrel update ${version}.` : `${verb} the Vostrel update.`;
  // Must be spread before the other properties: cases with a text override its null `label`, and
  // would lose it if the spread came last.
  const wait = { label: null, action: null };

  switch (status) {
    case 'checking':
      // A check stays invisible until a newer version is known, so routine checks don't make the
      // button appear.
      if (!state.availableVersion) return null;
      return {
        ...wait,
        look: 'checking',
        glyph: 'ring',
        label: 'Checking',
        tooltip: say(message),
      };
    case 'retrying': {
      const text = state.retry
        ? 'Update check failed temporarily. Vostrel will retry automatically.'
        : message;
      return {
        ...wait,
        look: 'checking',
        glyph: 'retry',
        label: 'Retrying',
        tooltip: say(text),
      };
    }
    case 'installing': {
      const tooltip = say('Installing the update. Vostrel will reopen automatically.');
      return { ...wait, look: 'busy', glyph: 'ring', label: 'Installing', tooltip };
    }
    case 'downloading': {
      const percent = percentOf(state);
      // Without progress the text names no percentage, and the label is null, so that only the
      // ring is visible.
      const what = percent === null ? 'the latest Vostrel update' : `Vostrel update (${percent}%)`;
      return {
        ...wait,
        look: 'busy',
        glyph: 'ring',
        label: percent === null ? null : `${percent}%`,
        tooltip: say(`Downloading ${what}. You can keep working.`),
      };
    }
    case 'available':
      if (hasFailed(DOWNLOAD_ERRORS)) {
        const tooltip = `${failed('Update download failed.')} Click to download again.`;
        const label = 'Download failed';
        return { look: 'error', glyph: 'warning', label, tooltip, action: 'download' };
      }
      return {
        look: 'ready',
        glyph: 'download',
        label: 'Download',
        tooltip: named('Download'),
        action: 'download',
      };
    case 'downloaded':
      if (hasFailed(INSTALL_ERRORS)) {
        const tooltip = `${failed('Could not finish installing the update.')} Click to try again.`;
        const label = 'Retry update';
        return { look: 'error', glyph: 'warning', label, tooltip, action: 'restart' };
      }
      return {
        look: 'ready',
        glyph: 'install',
        label: 'Install',
        tooltip: named('Install'),
        action: 'restart',
      };
    case 'attention':
      // An empty message falls back to the general text, because the tooltip is also the button's
      // accessible name.
      return {
        look: 'error',
        glyph: 'warning',
        label: 'Update action',
        tooltip: say(message) || attention,
        action: 'check',
      };
    default:
      return null;
  }
}
