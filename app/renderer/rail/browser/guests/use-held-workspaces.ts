/*
 * Keeps the held workspaces in React state, fed by state events and by the workspace on screen. A
 * timer thins the list out once a minute, and the result is merged with the current workspace on
 * the way out.
 */
import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import type { BrowserWorkspaceStateSnapshot } from '../../../../features/browser-workspace/contract/browser-workspace';
import { browserWorkspaces } from '../../../services/platform/main-process';
import {
  type HeldWorkspace,
  hearOfWorkspace,
  releaseSilentWorkspaces,
  workspacesWithGuests,
} from './held-workspaces';

const CHECK_INTERVAL_MS = 60_000;

/** Returns the browser workspaces whose pages should keep running, even if they aren't visible. */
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
    const update = () => setHeld((before) => hearOfWorkspace(before, current, Date.now()));
    update();
    // Updates the time of the last use once more when the user leaves the browser.
    return update;
  }, [current]);

  const currentId = current?.workspaceId ?? null;
  // As an effect event it reads the latest held list and currentId, although the timer is set up
  // only once.
  const release = useEffectEvent(async () => {
    // A first pass without the written ids saves a request when nothing could be released. Sparing
    // more workspaces can only release fewer.
    if (releaseSilentWorkspaces(held, currentId, Date.now()) === held) return;
    const written = await browserWorkspaces()
      ?.listWritten()
      .catch(() => null);
    // Starts from the newest list, since states may have arrived during the wait. If the written
    // ids can't be fetched, nothing is released until a later round.
    if (written)
      setHeld((before) => releaseSilentWorkspaces(before, currentId, Date.now(), written));
  });
  useEffect(() => {
    const timer = setInterval(release, CHECK_INTERVAL_MS);
    return () => clearInterval(timer);
  }, []);

  return useMemo(() => workspacesWithGuests(held, current), [held, current]);
}
