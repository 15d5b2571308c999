import {
  getWindowStorage,
  parseStoredRecord,
  readStoredText,
  writeStoredText,
} from '../../services/navigation/window-storage';

const STATUSES = ['eligible', 'shown', 'snoozed', 'dismissed'] as const;
const MAX_SNOOZES = 3;

/** Whether and how a user has already seen the suggestion to connect an AI provider. */
export interface CreditsNudgeState {
  status: (typeof STATUSES)[number];
  dismissals: number;
}

const getStorageKey = (userId: string) => `vostrel.ai-credits-nudge.${userId}`;
const getSessionKey = (userId: string) => `vostrel.ai-credits-nudge-snoozed.${userId}`;

/**
 * Returns a mark for `sessionStorage`, which is cleared when the application restarts. If it is missing later, the
 * application has restarted.
 */
function getSessionMark({ status, dismissals }: CreditsNudgeState): string | null {
  if (status === 'eligible') return 'eligible';
  return status === 'snoozed' ? String(dismissals) : null;
}

/** Reads the stored state. A suggestion that was snoozed is shown again after the next start of the application. */
export function readCreditsNudgeState(userId: string | null): CreditsNudgeState | null {
  if (!userId) return null;
  const storedText = readStoredText(getWindowStorage('localStorage'), getStorageKey(userId));
  const record = parseStoredRecord(storedText);
  const status = STATUSES.find((known) => known === record?.status);
  if (!status || !Number.isInteger(record?.dismissals)) return null;
  const dismissals = record?.dismissals as number;

  const isPermanent =
    status === 'shown' ||
    status === 'dismissed' ||
    (status === 'snoozed' && dismissals > MAX_SNOOZES);
  const sessionMark = readStoredText(getWindowStorage('sessionStorage'), getSessionKey(userId));
  const isFromThisSession = getSessionMark({ status, dismissals }) === sessionMark;
  return { status: isPermanent || isFromThisSession ? status : 'shown', dismissals };
}

export function writeCreditsNudgeState(userId: string, state: CreditsNudgeState): void {
  writeStoredText(getWindowStorage('localStorage'), getStorageKey(userId), JSON.stringify(state));
  const mark = getSessionMark(state);
  if (mark) writeStoredText(getWindowStorage('sessionStorage'), getSessionKey(userId), mark);
}

/** Returns the state after the user has closed the suggestion. After a few times, it is never shown again. */
export function nextCreditsNudgeState({ dismissals }: CreditsNudgeState): CreditsNudgeState {
  const count = dismissals + 1;
  return { status: count > MAX_SNOOZES ? 'dismissed' : 'snoozed', dismissals: count };
}
