import { useEffect, useMemo, useState } from 'react';
import type { WaitingChat } from '../../../features/browser-workspace/contract/env-requests';
import type { PermissionPrompt, PermissionSnapshot } from '../../../shared/permission-prompt';
import { getBrowserWorkspacesApi } from '../../services/platform/main-process';
import { platformCapabilities } from '../../services/session/platform-capabilities';

export const getPermissionRequestStore = () => platformCapabilities().permissions.snapshotSource();

/**
 * Returns the permission requests that the user hasn't answered yet, or null until they are known. Ignores outdated
 * snapshots.
 */
export function usePermissionRequests(): PermissionPrompt[] | null {
  const [held, setHeld] = useState<PermissionSnapshot | null>(null);
  useEffect(() => {
    const source = getPermissionRequestStore();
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

type ChatWaitingForUser = Pick<PermissionPrompt, keyof WaitingChat>;

/** Returns the chats in which an agent is waiting for the user: for a permission, or for environment variables. */
export function useChatsWaitingForUser(): readonly ChatWaitingForUser[] {
  const permissionRequests = usePermissionRequests();
  const [chatsAwaitingValues, setChatsAwaitingValues] = useState<readonly WaitingChat[]>([]);
  useEffect(() => {
    const browser = getBrowserWorkspacesApi();
    if (!browser) return;
    let latestRead = 0;
    const read = async () => {
      const currentRead = ++latestRead;
      const response = await browser.listEnvRequests().catch(() => null);
      if (currentRead === latestRead && response?.success) setChatsAwaitingValues(response.waiting);
    };
    void read();
    const unsubscribe = browser.onEnvRequestChanged(() => void read());
    return () => {
      // Makes sure that responses to running requests are ignored.
      latestRead++;
      unsubscribe();
    };
  }, []);
  return useMemo(
    () => [...(permissionRequests ?? []), ...chatsAwaitingValues],
    [permissionRequests, chatsAwaitingValues],
  );
}
