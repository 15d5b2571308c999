const KEY = 'custody.declinedProjects';

/** Returns the IDs of the projects for which the user has declined backups. */
export function readDeclinedProjects(): string[] {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(KEY) ?? '[]');
    return Array.isArray(kept) ? kept.filter((id) => typeof id === 'string') : [];
  } catch {
    return [];
  }
}
