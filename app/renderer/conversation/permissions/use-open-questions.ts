import { useEffect, useMemo, useState } from 'react';
import type { WaitingChat } from '../../../features/browser-workspace/contract/env-requests';
import type { PermissionPrompt, PermissionSnapshot } from '../../../shared/permission-prompt';
import { getBrowserWorkspacesApi } from '../../services/platform/main-process';
import { platformCapabilities } from '../../services/session/platform-capabilities';

export const getPermissionSource = () => platformCapabilities().permissions.snapshotSource();

/**
 * Returns the permission requests that the user hasn't answered yet, or null until they are known. Ignores outdated
 * snapshots.
 */
export function usePermissionRequests(): PermissionPrompt[] | null {
  const [held, setHeld] = useState<PermissionSnapshot | null>(null);
  useEffect(() => {
    const source = getPermissionSource();
    if (!source?.getPermissionSnapshot) return;
    let isMounted = true;
    const applySnapshot = (snapshot: PermissionSnapshot) => {
      if (!isMounted) return;
      setHeld((known) => (known && snapshot.revision < known.revision ? known : snapshot));
    };
    const unsubscribe = source.onPermissionSnapshot(applySnapshot);
    source.getPermissionSnapshot().then(applySnapshot, () => {});
    return () => {
      isMounted = false;
      unsubscribe();
    };
  }, []);
  return held?.prompts ?? null;
}

/** Returns the chats in which an agent is waiting for the user: for a permission, or for environment variables. */
export function useChatsWaitingForUser(): readonly Pick<PermissionPrompt, keyof WaitingChat>[] {
  const questions = usePermissionRequests();
  const [awaitingValues, setAwaitingValues] = useState<readonly WaitingChat[]>([]);
  useEffect(() => {
    const browser = getBrowserWorkspacesApi();
    if (!browser) return;
    let reading = 0;
    const read = async () => {
      const current = ++reading;
      const response = await browser.listEnvRequests().catch(() => null);
      if (current === reading && response?.success) setAwaitingValues(response.waiting);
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
