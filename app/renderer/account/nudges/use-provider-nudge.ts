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

/** For each user, the state of the suggestion to connect an AI provider. Shared by all screens that show it. */
const states = createSnapshotStore<ReadonlyMap<string, CreditsNudgeState>>(new Map());

const hidingChatCount = createSnapshotStore(0);

/** While `isSuppressed` is true, hides the sidebar's suggestion to connect an AI provider. */
export function useHideConnectProviderNudge(shouldHide: boolean): void {
  useLayoutEffect(() => {
    if (!shouldHide) return;
    hidingChatCount.publish((count) => count + 1);
    return () => hidingChatCount.publish((count) => count - 1);
  }, [shouldHide]);
}

function useNudgeState(userId: string) {
  const [stored] = useState(() => readCreditsNudgeState(userId));
  const state =
    useSyncExternalStore(states.subscribe, () => states.getSnapshot().get(userId)) ?? stored;
  const update = (next: CreditsNudgeState) => {
    writeCreditsNudgeState(userId, next);
    states.publish((current) => new Map(current).set(userId, next));
  };
  return { state, update };
}

/** Returns whether to suggest connecting an AI provider, and functions that update or dismiss the suggestion. */
export function useConnectProviderNudge(userId: string) {
  const { readiness } = useProviderConfig();
  const { data: billing, isPending } = useBillingSummary();
  const { state, update } = useNudgeState(userId);
  const isHiddenInSidebar =
    useSyncExternalStore(hidingChatCount.subscribe, hidingChatCount.getSnapshot) > 0;

  const { claude, codex } = readiness?.machine ?? {};
  const isAiMissing =
    readiness !== null && !readiness.conversation_ready && !claude?.valid && !codex?.valid;
  const isConnectionOffered =
    readiness?.available_connection_methods?.some((method) =>
      CONNECTION_METHODS.includes(method),
    ) ?? false;
  const canAddAi = isAiMissing && isConnectionOffered;
  // While the plan is loading, assumes that it includes AI usage, so that the suggestion to connect an AI provider
  // doesn't appear by mistake.
  const isUsageIncluded = isPending || billing?.included_usage_configured === true;
  const hasStartedChat = state !== null && state.status !== 'eligible';
  return {
    canAddAi,
    /** Whether the user must connect an AI provider before they can start their first chat. */
    isNeededFirst: canAddAi && !isUsageIncluded && !hasStartedChat,
    isShown: canAddAi && state?.status === 'shown',
    isHiddenInSidebar,
    state,
    update,
    dismiss: () => update(nextCreditsNudgeState(state ?? { status: 'eligible', dismissals: 0 })),
  };
}

interface WorkspaceActivity {
  isWorkspaceEmpty: boolean | null;
  isConversationBusy: boolean;
}

/** For a new account, delays the suggestion to connect an AI provider until the first conversation has begun. */
export function useShowProviderNudgeAfterFirstPrompt(
  { state, update }: Pick<ReturnType<typeof useConnectProviderNudge>, 'state' | 'update'>,
  { isWorkspaceEmpty, isConversationBusy }: WorkspaceActivity,
): void {
  useEffect(() => {
    if (!state && isWorkspaceEmpty) update({ status: 'eligible', dismissals: 0 });
    if (state?.status === 'eligible' && isConversationBusy) update({ ...state, status: 'shown' });
  });
}
