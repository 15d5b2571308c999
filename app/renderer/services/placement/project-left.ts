const PROJECT_LEFT = 'vostrel:project-left';

/** The user has left a shared project, on this computer. */
export const announceProjectLeft = (projectId: string) =>
  window.dispatchEvent(new CustomEvent(PROJECT_LEFT, { detail: { projectId } }));

export function onProjectLeft(listener: (projectId: string) => void): () => void {
  const hear = (event: Event) =>
    listener((event as CustomEvent<{ projectId: string }>).detail.projectId);
  window.addEventListener(PROJECT_LEFT, hear);
  return () => window.removeEventListener(PROJECT_LEFT, hear);
}
