import { useEffect, useState } from 'react';
import { useLatest } from '../../kit/use-latest';

const FINISHED_MS = 5000;
const EXIT_MS = 180;

interface PlanStatus {
  /** Identifies the plan. Null if there is none. */
  planKey: string | null;
  isFinished: boolean;
  /** Whether the agent created this revision of the plan before the chat was opened. */
  existedBeforeChatOpened: boolean;
  hasQueuedPrompts: boolean;
}

/**
 * Returns whether the plan is visible. If the plan is completed while the chat is open, it disappears after a few
 * seconds. A plan that was already complete is never shown.
 */
export function usePlanVisibility({
  planKey,
  isFinished,
  existedBeforeChatOpened,
  hasQueuedPrompts,
}: PlanStatus) {
  const [exitPhase, setExitPhase] = useState<'exiting' | 'hidden' | null>(null);
  const latestHasQueued = useLatest(hasQueuedPrompts);
  useEffect(() => {
    if (!planKey || !isFinished || existedBeforeChatOpened) return;
    let timer = setTimeout(() => {
      // The tray also shows the queued prompts. If there are any, the tray must stay, so hide only the plan, without
      // fading out.
      if (latestHasQueued()) return setExitPhase('hidden');
      setExitPhase('exiting');
      timer = setTimeout(() => setExitPhase('hidden'), EXIT_MS);
    }, FINISHED_MS);
    return () => {
      clearTimeout(timer);
      setExitPhase(null);
    };
  }, [planKey, isFinished, existedBeforeChatOpened, latestHasQueued]);
  if (!planKey || (isFinished && existedBeforeChatOpened)) return 'hidden';
  return exitPhase ?? 'shown';
}
