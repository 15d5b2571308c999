const running = new Map<string, Promise<void>>();

async function disconnect(projectId: string): Promise<void> {
  const answer = await window.DesktopBridge?.disconnectProject?.(projectId);
  if (answer && !answer.success) {
    throw new Error(answer.error || 'Local project cleanup is pending. Vostrel will retry.');
  }
}

/** Ends what this computer still does for a project that the user has left or lost. */
export function disconnectLocalProject(projectId: string): Promise<void> {
  const known = running.get(projectId);
  if (known) return known;
  const flight = disconnect(projectId).finally(() => running.delete(projectId));
  running.set(projectId, flight);
  return flight;
}
