import {
  getWindowStorage,
  parseStoredRecord,
  readStoredText,
  writeStoredText,
} from '../../services/navigation/window-storage';

const STATUSES = ['eligible', 'shown', 'snoozed', 'dismissed'] as const;
const MAX_SNOOZES = 3;

/** The state of the suggestion to connect an AI provider, and how often the user has closed it. */
export interface CreditsNudgeState {
  status: (typeof STATUSES)[number];
  dismissals: number;
}

const getStorageKey = (userId: string) => `vostrel.ai-credits-nudge.${userId}`;
const getSessionKey = (userId: string) => `vostrel.ai-credits-nudge-snoozed.${userId}`;

/**
 * Returns the `sessionStorage` value that hides the suggestion until the application restarts, or null if no value is
 * needed. A restart clears `sessionStorage`.
 */
function getSessionStorageValue({ status, dismissals }: CreditsNudgeState): string | null {
  if (status === 'eligible') return 'eligible';
  return status === 'snoozed' ? String(dismissals) : null;
}

/**
 * Reads the stored state of the suggestion. If the user has snoozed it, it is shown again after the next start of the
 * application.
 */
export function readCreditsNudgeState(userId: string | null): CreditsNudgeState | null {
  if (!userId) return null;
  const storedText = readStoredText(getWindowStorage('localStorage'), getStorageKey(userId));
  const record = parseStoredRecord(storedText);
  const status = STATUSES.find((known) => known === record?.status);
  if (!status || !Number.isInteger(record?.dismissals)) return null;
  const dismissals = record?.dismissals as number;

  // After a restart, a snoozed suggestion is shown again, unless the user has snoozed it too often.
  const isKeptAfterRestart =
    status === 'shown' ||
    status === 'dismissed' ||
    (status === 'snoozed' && dismissals > MAX_SNOOZES);
  const sessionMark = readStoredText(getWindowStorage('sessionStorage'), getSessionKey(userId));
  const isFromThisSession = getSessionStorageValue({ status, dismissals }) === sessionMark;
  return { status: isKeptAfterRestart || isFromThisSession ? status : 'shown', dismissals };
}

export function writeCreditsNudgeState(userId: string, state: CreditsNudgeState): void {
  writeStoredText(getWindowStorage('localStorage'), getStorageKey(userId), JSON.stringify(state));
  const mark = getSessionStorageValue(state);
  if (mark) writeStoredText(getWindowStorage('sessionStorage'), getSessionKey(userId), mark);
}

/**
 * Returns the new state after the user has closed the suggestion. A suggestion that was closed several times is never
 * shown again.
 */
export function nextCreditsNudgeState({ dismissals }: CreditsNudgeState): CreditsNudgeState {
  const count = dismissals + 1;
  return { status: count > MAX_SNOOZES ? 'dismissed' : 'snoozed', dismissals: count };
}
