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

/** Reads the stored state. A suggestion that was snoozed is shown again after the next start of the application. */
export function readCreditsNudgeState(userId: string | null): CreditsNudgeState | null {
  if (!userId) return null;
  const stored = parseStoredRecord(
    readStoredText(getWindowStorage('localStorage'), getStorageKey(userId)),
  );
  const status = STATUSES.find((known) => known === stored?.status);
  const dismissals = stored?.dismissals;
  if (!status || !Number.isInteger(dismissals)) return null;
  const count = dismissals as number;
  const mark = readStoredText(getWindowStorage('sessionStorage'), getSessionKey(userId));
  const isFromThisSession =
    { eligible: 'eligible', snoozed: String(count) }[status as string] === mark;
  const keepsStatus =
    status === 'shown' ||
    status === 'dismissed' ||
    isFromThisSession ||
    (status === 'snoozed' && count > MAX_SNOOZES);
  return { status: keepsStatus ? status : 'shown', dismissals: count };
}

export function writeCreditsNudgeState(userId: string, state: CreditsNudgeState): void {
  writeStoredText(getWindowStorage('localStorage'), getStorageKey(userId), JSON.stringify(state));
  const mark = { eligible: 'eligible', snoozed: String(state.dismissals) }[state.status as string];
  if (mark) writeStoredText(getWindowStorage('sessionStorage'), getSessionKey(userId), mark);
}

/** Returns the state after the user has closed the suggestion. After a few times, it is never shown again. */
export function nextCreditsNudgeState({ dismissals }: CreditsNudgeState): CreditsNudgeState {
  const count = dismissals + 1;
  return { status: count > MAX_SNOOZES ? 'dismissed' : 'snoozed', dismissals: count };
}
