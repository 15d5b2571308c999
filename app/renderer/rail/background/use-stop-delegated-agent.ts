import { useQueryClient } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import type { DelegationRun } from '../../services/cloud/actors/actor-requests';
import { cloudApi } from '../../services/cloud/cloud-api';
import { isActiveStatus } from './activity-status';
import { delegationsKey } from './use-delegated-agent-runs';

const NOT_STOPPED = 'Could not stop this agent. Try again.';

/** A run may still be active when its stop is taken; it pends until the run says otherwise. */
export function useStopDelegatedAgent(run: DelegationRun) {
  const client = useQueryClient();
  const [pending, setPending] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const isAsking = useRef(false);
  const isActive = isActiveStatus(run.status);
  if (!isActive && pending) setPending(false);
  if (!isActive && error) setError(null);

  const stop = async () => {
    if (isAsking.current || pending || !run.child_conversation_id || !isActive) return;
    isAsking.current = true;
    setPending(true);
    setError(null);
    try {
      const answered = await cloudApi.cancelDelegation(run.parent_conversation_id, run.id);
      if (!isActiveStatus(answered.status)) setPending(false);
      void client.invalidateQueries({ queryKey: delegationsKey(run.parent_conversation_id) });
    } catch (failure) {
      setError((failure as Error).message || NOT_STOPPED);
      setPending(false);
    } finally {
      isAsking.current = false;
    }
  };
  return {
    pending,
    error,
    /** Null for a run that cannot be stopped. */
    stop: isActive && run.child_conversation_id ? () => void stop() : null,
  };
}
