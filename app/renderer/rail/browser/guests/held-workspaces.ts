import type { BrowserWorkspaceStateSnapshot } from '../../../../features/browser-workspace/contract/browser-workspace';

/** The pages of each workspace keep a browser of their own running: this many may rest unseen. */
export const MOST_RESTING = 4;
export const SILENT_MS = 10 * 60_000;

/** A workspace whose pages are kept, seen or not. */
export interface HeldWorkspace {
  workspace: BrowserWorkspaceStateSnapshot;
  /** When anything last happened in it, or somebody last saw it. */
  heardAt: number;
}

type Held = readonly HeldWorkspace[];

const isOf =
  (workspaceId: string) =>
  ({ workspace }: HeldWorkspace) =>
    workspace.workspaceId === workspaceId;

/** Those last heard of come last. */
export function hearOfWorkspace(
  held: Held,
  workspace: BrowserWorkspaceStateSnapshot,
  now: number,
): Held {
  const known = held.find(isOf(workspace.workspaceId));
  if (known && known.workspace.revision > workspace.revision) return held;
  const others = held.filter((each) => each !== known);
  if (workspace.visible) return [...others, { workspace, heardAt: now }];
  return known ? others : held;
}

/**
 * Of too many that nobody sees, those silent for long lose their pages, which come back when needed: all but
 * the ones in which the user has written.
 */
export function releaseSilentWorkspaces(
  held: Held,
  currentId: string | null,
  now: number,
  written: readonly string[] = [],
): Held {
  const needed = [currentId, ...written];
  const resting = held.filter(({ workspace }) => !needed.includes(workspace.workspaceId));
  const surplus = resting.length - MOST_RESTING;
  if (surplus <= 0) return held;
  const released = resting
    .filter(({ heardAt }) => now - heardAt >= SILENT_MS)
    .sort((one, other) => one.heardAt - other.heardAt)
    .slice(0, surplus);
  return released.length > 0 ? held.filter((each) => !released.includes(each)) : held;
}

/** The chat on screen always has its pages. */
export function workspacesWithGuests(
  held: Held,
  current: BrowserWorkspaceStateSnapshot | null,
): readonly BrowserWorkspaceStateSnapshot[] {
  const workspaces = held.map(({ workspace }) => workspace);
  if (!current) return workspaces;
  const place = held.findIndex(isOf(current.workspaceId));
  if (place < 0) return [...workspaces, current];
  const known = workspaces[place];
  return known && known.revision >= current.revision ? workspaces : workspaces.with(place, current);
}
