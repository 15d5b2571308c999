/*
 * Collects every reported workspace state in one list and periodically drops those left unused.
 * Updates go through the pure functions of running-workspaces, which return the same array when
 * nothing changes, so React can skip the render.
 */
import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import type { BrowserWorkspaceStateSnapshot } from '../../../../features/browser-workspace/contract/browser-workspace';
import { getBrowserWorkspacesApi } from '../../../services/platform/main-process';
import {
  includeVisibleWorkspace,
  type RunningWorkspace,
  unloadInactiveBrowserWorkspaces,
  updateRunningWorkspaces,
} from './running-workspaces';

const CHECK_INTERVAL_MS = 60_000;

/** Returns the browser workspaces whose pages should keep running, even if they aren't visible. */
export function useRunningWorkspaces(
  current: BrowserWorkspaceStateSnapshot | null,
): readonly BrowserWorkspaceStateSnapshot[] {
  const [runningWorkspaces, setRunningWorkspaces] = useState<readonly RunningWorkspace[]>([]);

  useEffect(
    () =>
      getBrowserWorkspacesApi()?.onStateChanged((workspace) =>
        setRunningWorkspaces((before) => updateRunningWorkspaces(before, workspace, Date.now())),
      ),
    [],
  );

  // A current state with visible set to false takes the workspace out of the list, but
  // includeVisibleWorkspace still adds it to the result.
  useEffect(() => {
    if (!current) return;
    const update = () =>
      setRunningWorkspaces((before) => updateRunningWorkspaces(before, current, Date.now()));
    update();
    // React calls the returned function on cleanup. This records when the browser workspace was last used.
    return update;
  }, [current]);

  const currentId = current?.workspaceId ?? null;
  const release = useEffectEvent(async () => {
    // Tries the removal without knowing about entered text. An unchanged array means there is
    // nothing to unload, and the main process needn't be asked.
    const remaining = unloadInactiveBrowserWorkspaces(runningWorkspaces, currentId, Date.now());
    if (remaining === runningWorkspaces) return;
    const idsWithUserInput = await getBrowserWorkspacesApi()
      ?.listWritten()
      .catch(() => null);
    // Without an answer it is unknown where the user has typed, so all pages stay loaded for now.
    if (!idsWithUserInput) return;
    // Computes the removal again from the current list, because the one checked above may have
    // changed while waiting.
    setRunningWorkspaces((before) =>
      unloadInactiveBrowserWorkspaces(before, currentId, Date.now(), idsWithUserInput),
    );
  });
  useEffect(() => {
    const timer = setInterval(release, CHECK_INTERVAL_MS);
    return () => clearInterval(timer);
  }, []);

  return useMemo(
    () => includeVisibleWorkspace(runningWorkspaces, current),
    [runningWorkspaces, current],
  );
}
