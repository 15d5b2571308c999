/*
 * Ties a `HandoffFollower` to the conversation on the screen. A new ID creates a new follower, an
 * effect starts it, and its store's snapshots become the displayed status. Without a conversation,
 * the idle view is returned.
 */
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import { createInitialHandoffState, getHandoffStatusForDisplay } from '../../handoff/handoff-state';
import { IDLE_HANDOFF_VIEW, type RuntimeHandoffView } from '../../handoff/runtime-handoff-view';
import { useLatest } from '../../kit/use-latest';
import { HandoffFollower, type HandoffOptions } from './handoff/handoff-follower';

/**
 * Created once, because `useSyncExternalStore` needs the same snapshot object on each call and
 * would otherwise keep rendering. The shared subscribe function below likewise avoids a new
 * subscription on every render.
 */
const INITIAL_STATE = createInitialHandoffState(null);
const subscribeToNothing = () => () => {};

/** Returns where the conversation on the screen runs, with functions to wake its agent and to move it. */
export function useRuntimeHandoff(
  conversationId: string | null,
  options: HandoffOptions,
): RuntimeHandoffView {
  const latest = useLatest(options);
  const follower = useMemo(
    () => (conversationId ? new HandoffFollower(conversationId, latest) : null),
    [conversationId, latest],
  );
  // If `start` returns a function, React calls it when the follower is replaced or the component
  // unmounts.
  useEffect(() => follower?.start(), [follower]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: must run again when the chat works in another folder
  useEffect(() => follower?.syncPreview(), [follower, options.projectPath]);
  const state = useSyncExternalStore(
    follower?.store.subscribe ?? subscribeToNothing,
    follower?.store.getSnapshot ?? (() => INITIAL_STATE),
  );
  return useMemo(() => {
    if (!follower) return IDLE_HANDOFF_VIEW;
    // Callers get these functions without the follower as `this`, so they must stay bound to it,
    // for example as arrow function properties.
    const { wakeAgent, refreshPreview, refreshStatus, retryRecovery } = follower;
    const { retryCloudReadiness, shiftToVm, resumeLocal } = follower;
    return {
      ...getHandoffStatusForDisplay(state),
      wakeAgent,
      refreshPreview,
      refreshStatus,
      retryRecovery,
      retryCloudReadiness,
      shiftToVm,
      resumeLocal,
    };
  }, [follower, state]);
}
