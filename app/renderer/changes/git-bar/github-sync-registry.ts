const running = new Map<string, number>();
const listeners = new Set<() => void>();

function changeRunningCount(projectId: string, difference: number): void {
  running.set(projectId, (running.get(projectId) ?? 0) + difference);
  for (const listener of listeners) listener();
}

/**
 * Returns whether the project is being synced to GitHub. Agents should not start to work in it until that has ended.
 */
export const isGitHubSyncInFlight = (projectId: string | null | undefined): boolean =>
  (running.get(projectId ?? '') ?? 0) > 0;

export function subscribeGitHubSyncInFlight(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Marks a project as being synced to GitHub. Returns a function that removes the mark. */
export function markGitHubSyncInFlight(projectId: string): () => void {
  let isRemoved = false;
  changeRunningCount(projectId, 1);
  return () => {
    if (isRemoved) return;
    isRemoved = true;
    changeRunningCount(projectId, -1);
  };
}
