import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import type { BrowserWorkspaceStateSnapshot } from '../../../../features/browser-workspace/contract/browser-workspace';
import { getBrowserWorkspacesApi } from '../../../services/platform/main-process';
import {
  getWorkspacesWithRunningPages,
  type RunningWorkspace,
  releaseInactiveWorkspaces,
  updateRunningWorkspaces,
} from './running-workspaces';

const CHECK_INTERVAL_MS = 60_000;

/** Returns the browser workspaces whose pages should keep running, even if they aren't visible. */
export function useRunningWorkspaces(
  current: BrowserWorkspaceStateSnapshot | null,
): readonly BrowserWorkspaceStateSnapshot[] {
  const [held, setHeld] = useState<readonly RunningWorkspace[]>([]);

  useEffect(
    () =>
      getBrowserWorkspacesApi()?.onStateChanged((workspace) =>
        setHeld((before) => updateRunningWorkspaces(before, workspace, Date.now())),
      ),
    [],
  );

  useEffect(() => {
    if (!current) return;
    const update = () => setHeld((before) => updateRunningWorkspaces(before, current, Date.now()));
    update();
    // Updates the time of the last use once more when the user leaves the browser.
    return update;
  }, [current]);

  const currentId = current?.workspaceId ?? null;
  const release = useEffectEvent(async () => {
    if (releaseInactiveWorkspaces(held, currentId, Date.now()) === held) return;
    const written = await getBrowserWorkspacesApi()
      ?.listWritten()
      .catch(() => null);
    if (written)
      setHeld((before) => releaseInactiveWorkspaces(before, currentId, Date.now(), written));
  });
  useEffect(() => {
    const timer = setInterval(release, CHECK_INTERVAL_MS);
    return () => clearInterval(timer);
  }, []);

  return useMemo(() => getWorkspacesWithRunningPages(held, current), [held, current]);
}
