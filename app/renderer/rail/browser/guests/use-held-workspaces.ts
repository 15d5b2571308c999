import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import type { BrowserWorkspaceStateSnapshot } from '../../../../features/browser-workspace/contract/browser-workspace';
import { browserWorkspaces } from '../../../services/platform/main-process';
import {
  type HeldWorkspace,
  hearOfWorkspace,
  releaseSilentWorkspaces,
  workspacesWithGuests,
} from './held-workspaces';

const LOOK_MS = 60_000;

/** The workspaces whose pages have to run. */
export function useHeldWorkspaces(
  current: BrowserWorkspaceStateSnapshot | null,
): readonly BrowserWorkspaceStateSnapshot[] {
  const [held, setHeld] = useState<readonly HeldWorkspace[]>([]);

  useEffect(
    () =>
      browserWorkspaces()?.onStateChanged((workspace) =>
        setHeld((before) => hearOfWorkspace(before, workspace, Date.now())),
      ),
    [],
  );

  useEffect(() => {
    if (!current) return;
    const note = () => setHeld((before) => hearOfWorkspace(before, current, Date.now()));
    note();
    // Its silence begins when the user leaves it.
    return note;
  }, [current]);

  const currentId = current?.workspaceId ?? null;
  const release = useEffectEvent(async () => {
    if (releaseSilentWorkspaces(held, currentId, Date.now()) === held) return;
    const written = await browserWorkspaces()
      ?.listWritten()
      .catch(() => null);
    if (written)
      setHeld((before) => releaseSilentWorkspaces(before, currentId, Date.now(), written));
  });
  useEffect(() => {
    const timer = setInterval(release, LOOK_MS);
    return () => clearInterval(timer);
  }, []);

  return useMemo(() => workspacesWithGuests(held, current), [held, current]);
}
