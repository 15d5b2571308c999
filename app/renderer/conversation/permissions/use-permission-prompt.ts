import { useCallback, useEffect, useState } from 'react';
import type {
  PermissionDecision,
  PermissionPrompt,
  PermissionSnapshot,
} from '../../../shared/permission-prompt';
import { platformCapabilities } from '../../services/session/platform-capabilities';
import { selectPermissionPrompt } from './open-question';

const NONE: PermissionSnapshot = { revision: 0, prompts: [] };

const snapshotSource = () => platformCapabilities().permissions.snapshotSource();

/** What the agents ask, for as long as it is open; snapshots may arrive in any order. */
function useOpenQuestions(): PermissionPrompt[] {
  const [held, setHeld] = useState(NONE);
  useEffect(() => {
    const source = snapshotSource();
    if (!source?.getPermissionSnapshot) return;
    let isMounted = true;
    const take = (snapshot: PermissionSnapshot) => {
      if (isMounted) setHeld((known) => (snapshot.revision < known.revision ? known : snapshot));
    };
    const unsubscribe = source.onPermissionSnapshot(take);
    source.getPermissionSnapshot().then(take, () => {});
    return () => {
      isMounted = false;
      unsubscribe();
    };
  }, []);
  return held.prompts;
}

async function respond(prompt: PermissionPrompt, decision: PermissionDecision): Promise<void> {
  const source = snapshotSource();
  if (!source?.respondToPermission) {
    throw new Error('Permission responses are not available in this environment');
  }
  const { requestId, conversationId } = prompt;
  const answer = await source.respondToPermission(requestId, conversationId, decision);
  if (!answer.success) throw new Error(answer.error || 'Failed to answer permission request');
}

/** The question that a screen has to ask, and the way back to the agent. */
export function usePermissionPrompt(
  conversationId: string | null,
  { fallBackToFirst = false } = {},
) {
  const prompts = useOpenQuestions();
  const [answeredId, setAnsweredId] = useState<string | null>(null);
  const open = prompts.filter(({ requestId }) => requestId !== answeredId);
  const respondToPermission = useCallback(
    async (prompt: PermissionPrompt, decision: PermissionDecision) => {
      await respond(prompt, decision);
      setAnsweredId(prompt.requestId);
    },
    [],
  );
  return {
    pendingPermissionPrompt: selectPermissionPrompt(open, conversationId, fallBackToFirst),
    respondToPermission,
  };
}
