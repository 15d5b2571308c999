import { useEffect, useMemo, useState } from 'react';
import type { WaitingChat } from '../../../features/browser-workspace/contract/env-requests';
import type { PermissionPrompt, PermissionSnapshot } from '../../../shared/permission-prompt';
import { browserWorkspaces } from '../../services/platform/main-process';
import { platformCapabilities } from '../../services/session/platform-capabilities';

export const permissionSource = () => platformCapabilities().permissions.snapshotSource();

/**
 * What the agents ask, for as long as it is open; snapshots may arrive in any order. Null until the
 * first one is there.
 */
export function useOpenQuestions(): PermissionPrompt[] | null {
  const [held, setHeld] = useState<PermissionSnapshot | null>(null);
  useEffect(() => {
    const source = permissionSource();
    if (!source?.getPermissionSnapshot) return;
    let isMounted = true;
    const take = (snapshot: PermissionSnapshot) => {
      if (!isMounted) return;
      setHeld((known) => (known && snapshot.revision < known.revision ? known : snapshot));
    };
    const unsubscribe = source.onPermissionSnapshot(take);
    source.getPermissionSnapshot().then(take, () => {});
    return () => {
      isMounted = false;
      unsubscribe();
    };
  }, []);
  return held?.prompts ?? null;
}

/** The chats whose agents wait for the user: for an answer, or for values that their work needs. */
export function useWaitingChats(): readonly Pick<PermissionPrompt, keyof WaitingChat>[] {
  const questions = useOpenQuestions();
  const [awaitingValues, setAwaitingValues] = useState<readonly WaitingChat[]>([]);
  useEffect(() => {
    const browser = browserWorkspaces();
    if (!browser) return;
    let reading = 0;
    const read = async () => {
      const current = ++reading;
      const answer = await browser.listEnvRequests().catch(() => null);
      if (current === reading && answer?.success) setAwaitingValues(answer.waiting);
    };
    void read();
    const unfollow = browser.onEnvRequestChanged(() => void read());
    return () => {
      reading++;
      unfollow();
    };
  }, []);
  return useMemo(() => [...(questions ?? []), ...awaitingValues], [questions, awaitingValues]);
}
