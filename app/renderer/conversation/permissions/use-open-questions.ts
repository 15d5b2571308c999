import { useEffect, useState } from 'react';
import type { PermissionPrompt, PermissionSnapshot } from '../../../shared/permission-prompt';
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
