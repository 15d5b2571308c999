import {
  parseStoredRecord,
  readStored,
  windowStorage,
  writeStored,
} from '../../services/navigation/window-storage';

const STATUSES = ['eligible', 'shown', 'snoozed', 'dismissed'] as const;
const MOST_SNOOZES = 3;

/** How far the suggestion to connect an AI provider has come with a user. */
export interface CreditsNudgeState {
  status: (typeof STATUSES)[number];
  dismissals: number;
}

const keyOf = (userId: string) => `vostrel.ai-credits-nudge.${userId}`;
const markKeyOf = (userId: string) => `vostrel.ai-credits-nudge-snoozed.${userId}`;

/** What was put off comes back with the next start. */
export function readCreditsNudgeState(userId: string | null): CreditsNudgeState | null {
  if (!userId) return null;
  const stored = parseStoredRecord(readStored(windowStorage('localStorage'), keyOf(userId)));
  const status = STATUSES.find((known) => known === stored?.status);
  const dismissals = stored?.dismissals;
  if (!status || !Number.isInteger(dismissals)) return null;
  const count = dismissals as number;
  const mark = readStored(windowStorage('sessionStorage'), markKeyOf(userId));
  const isOfThisStart = { eligible: 'eligible', snoozed: String(count) }[status as string] === mark;
  const lasts =
    status === 'shown' ||
    status === 'dismissed' ||
    isOfThisStart ||
    (status === 'snoozed' && count > MOST_SNOOZES);
  return { status: lasts ? status : 'shown', dismissals: count };
}

export function writeCreditsNudgeState(userId: string, state: CreditsNudgeState): void {
  writeStored(windowStorage('localStorage'), keyOf(userId), JSON.stringify(state));
  const mark = { eligible: 'eligible', snoozed: String(state.dismissals) }[state.status as string];
  if (mark) writeStored(windowStorage('sessionStorage'), markKeyOf(userId), mark);
}

/** After the user has put it away once more. */
export function nextCreditsNudgeState({ dismissals }: CreditsNudgeState): CreditsNudgeState {
  const count = dismissals + 1;
  return { status: count > MOST_SNOOZES ? 'dismissed' : 'snoozed', dismissals: count };
}
