import { useEffect, useLayoutEffect, useState, useSyncExternalStore } from 'react';
import { createSnapshotStore } from '../../services/snapshot-store';
import { useBillingSummary } from '../billing/use-managed-credits';
import { useProviderConfig } from '../use-provider-config';
import {
  type CreditsNudgeState,
  nextCreditsNudgeState,
  readCreditsNudgeState,
  writeCreditsNudgeState,
} from './credits-nudge';

const CONNECTION_METHODS = ['chatgpt', 'openrouter', 'api_key'];

/** Several screens show the suggestion; put away on one, it is gone from all. */
const states = createSnapshotStore<ReadonlyMap<string, CreditsNudgeState>>(new Map());

/** How many chats show the suggestion themselves, or need none: the AI of a host answers there. */
const chatsInCharge = createSnapshotStore(0);

/** The sidebar leaves the suggestion to such a chat. */
export function useNudgeLeftToChat(isLeft: boolean): void {
  useLayoutEffect(() => {
    if (!isLeft) return;
    chatsInCharge.publish((count) => count + 1);
    return () => chatsInCharge.publish((count) => count - 1);
  }, [isLeft]);
}

function useNudgeState(userId: string) {
  const [stored] = useState(() => readCreditsNudgeState(userId));
  const state =
    useSyncExternalStore(states.subscribe, () => states.getSnapshot().get(userId)) ?? stored;
  const take = (next: CreditsNudgeState) => {
    writeCreditsNudgeState(userId, next);
    states.publish((held) => new Map(held).set(userId, next));
  };
  return { state, take };
}

/** Whether agents have no model to work with, and how far the suggestion to connect one has come. */
export function useProviderNudge(userId: string) {
  const { readiness } = useProviderConfig();
  const { data: billing, isPending } = useBillingSummary();
  const { state, take } = useNudgeState(userId);
  const isLeftToChat = useSyncExternalStore(chatsInCharge.subscribe, chatsInCharge.getSnapshot) > 0;

  const { claude, codex } = readiness?.machine ?? {};
  const isAiMissing =
    readiness !== null && !readiness.conversation_ready && !claude?.valid && !codex?.valid;
  const isConnectionOffered =
    readiness?.available_connection_methods?.some((method) =>
      CONNECTION_METHODS.includes(method),
    ) ?? false;
  const canAddAi = isAiMissing && isConnectionOffered;
  const isUsageIncluded = isPending || billing?.included_usage_configured === true;
  const hasRun = state !== null && state.status !== 'eligible';
  return {
    canAddAi,
    /** Before the first conversation: without it nobody at all would answer there. */
    isNeededFirst: canAddAi && !isUsageIncluded && !hasRun,
    isShown: canAddAi && state?.status === 'shown',
    isLeftToChat,
    state,
    take,
    dismiss: () => take(nextCreditsNudgeState(state ?? { status: 'eligible', dismissals: 0 })),
  };
}

interface Progress {
  isWorkspaceEmpty: boolean | null;
  isConversationBusy: boolean;
}

/** The suggestion waits for the first conversation of an account that begins here. */
export function useNudgeProgress(
  { state, take }: Pick<ReturnType<typeof useProviderNudge>, 'state' | 'take'>,
  { isWorkspaceEmpty, isConversationBusy }: Progress,
): void {
  useEffect(() => {
    if (!state && isWorkspaceEmpty) take({ status: 'eligible', dismissals: 0 });
    if (state?.status === 'eligible' && isConversationBusy) take({ ...state, status: 'shown' });
  });
}
