const running = new Map<string, number>();
const listeners = new Set<() => void>();

function add(projectId: string, difference: number): void {
  running.set(projectId, (running.get(projectId) ?? 0) + difference);
  for (const listener of listeners) listener();
}

/** Whether the project's work is on its way to GitHub: no turn should change it then. */
export const isGitHubSyncInFlight = (projectId: string | null | undefined): boolean =>
  (running.get(projectId ?? '') ?? 0) > 0;

export function subscribeGitHubSyncInFlight(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Answers what ends it; only the first call counts. */
export function markGitHubSyncInFlight(projectId: string): () => void {
  let isOver = false;
  add(projectId, 1);
  return () => {
    if (isOver) return;
    isOver = true;
    add(projectId, -1);
  };
}
