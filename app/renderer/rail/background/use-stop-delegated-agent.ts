/*
 * Sends the request to stop a subagent and tracks it until the run reaches an ended status. The
 * answer may still show an active run; `pending` then stays set, the invalidated list is reloaded,
 * and a later render with the ended run clears it.
 */
import { useQueryClient } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import type { DelegationRun } from '../../services/cloud/actors/actor-requests';
import { cloudApi } from '../../services/cloud/cloud-api';
import { isQueuedOrRunning } from './activity-status';
import { getDelegationsQueryKey } from './use-delegated-agent-runs';

const STOP_FAILED = 'Could not stop this agent. Try again.';

/**
 * Returns a function that stops a subagent, and the state of that request. `pending` stays true until the subagent has
 * really ended.
 */
export function useStopDelegatedAgent(run: DelegationRun) {
  const client = useQueryClient();
  const [pending, setPending] = useState(false);
  const [error, setError] = useState<string | null>(null);
  // A ref, since `pending` changes only with the next render and two quick clicks could otherwise
  // both send a request.
  const isRequesting = useRef(false);
  const isActive = isQueuedOrRunning(run.status);
  // Resets during render, so an ended run isn't painted with the old state. Checking `pending`
  // first keeps this from looping.
  if (!isActive && pending) setPending(false);
  if (!isActive && error) setError(null);

  const stop = async () => {
    if (isRequesting.current || pending || !run.child_conversation_id || !isActive) return;
    isRequesting.current = true;
    setPending(true);
    setError(null);
    try {
      const stoppedRun = await cloudApi.cancelDelegation(run.parent_conversation_id, run.id);
      if (!isQueuedOrRunning(stoppedRun.status)) setPending(false);
      void client.invalidateQueries({
        queryKey: getDelegationsQueryKey(run.parent_conversation_id),
      });
    } catch (failure) {
      setError((failure as Error).message || STOP_FAILED);
      setPending(false);
    } finally {
      isRequesting.current = false;
    }
  };
  return {
    pending,
    error,
    /** Null if the subagent can't be stopped. */
    stop: isActive && run.child_conversation_id ? () => void stop() : null,
  };
}
