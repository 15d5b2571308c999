import type { BrowserWorkspaceStateSnapshot } from '../../../../features/browser-workspace/contract/browser-workspace';

/**
 * The maximum number of chats whose browser pages keep running in the background. Each page needs a process of its own.
 */
export const MAX_BACKGROUND_WORKSPACES = 4;
export const INACTIVE_AFTER_MS = 10 * 60_000;

/** The browser workspace of a chat. Its tabs keep running, even while they aren't visible. */
export interface RunningWorkspace {
  workspace: BrowserWorkspaceStateSnapshot;
  lastUsedAt: number;
}

type RunningWorkspaces = readonly RunningWorkspace[];

const hasWorkspaceId =
  (workspaceId: string) =>
  ({ workspace }: RunningWorkspace) =>
    workspace.workspaceId === workspaceId;

export function updateRunningWorkspaces(
  running: RunningWorkspaces,
  workspace: BrowserWorkspaceStateSnapshot,
  now: number,
): RunningWorkspaces {
  const knownWorkspace = running.find(hasWorkspaceId(workspace.workspaceId));
  if (knownWorkspace && knownWorkspace.workspace.revision > workspace.revision) return running;
  const others = running.filter((each) => each !== knownWorkspace);
  if (workspace.visible) return [...others, { workspace, lastUsedAt: now }];
  return knownWorkspace ? others : running;
}

/**
 * Removes the browser workspaces that haven't been used for the longest time, if too many are in the background. Their
 * pages load again when needed. Keeps browser workspaces in which the user has entered text.
 */
export function unloadInactiveBrowserWorkspaces(
  runningWorkspaces: RunningWorkspaces,
  visibleWorkspaceId: string | null,
  now: number,
  idsWithUnsavedInput: readonly string[] = [],
): RunningWorkspaces {
  const keptIds = [visibleWorkspaceId, ...idsWithUnsavedInput];
  const removable = runningWorkspaces.filter(
    ({ workspace }) => !keptIds.includes(workspace.workspaceId),
  );
  const excessCount = removable.length - MAX_BACKGROUND_WORKSPACES;
  if (excessCount <= 0) return runningWorkspaces;

  const removed = removable
    .filter(({ lastUsedAt: heardAt }) => now - heardAt >= INACTIVE_AFTER_MS)
    .sort((a, b) => a.lastUsedAt - b.lastUsedAt)
    .slice(0, excessCount);
  if (removed.length === 0) return runningWorkspaces;
  return runningWorkspaces.filter((workspace) => !removed.includes(workspace));
}

/** Adds the visible browser workspace to those whose pages should keep running. */
export function includeVisibleWorkspace(
  runningWorkspaces: RunningWorkspaces,
  visibleWorkspace: BrowserWorkspaceStateSnapshot | null,
): readonly BrowserWorkspaceStateSnapshot[] {
  const workspaces = runningWorkspaces.map(({ workspace }) => workspace);
  if (!visibleWorkspace) return workspaces;
  const index = runningWorkspaces.findIndex(hasWorkspaceId(visibleWorkspace.workspaceId));
  if (index < 0) return [...workspaces, visibleWorkspace];
  const knownWorkspace = workspaces[index];
  return knownWorkspace && knownWorkspace.revision >= visibleWorkspace.revision
    ? workspaces
    : workspaces.with(index, visibleWorkspace);
}
