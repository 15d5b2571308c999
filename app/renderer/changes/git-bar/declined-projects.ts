const KEY = 'custody.declinedProjects';

/** Returns the IDs of the projects for which the user has declined backups. */
export function readProjectsWithDeclinedBackup(): string[] {
  try {
    const storedIds: unknown = JSON.parse(localStorage.getItem(KEY) ?? '[]');
    return Array.isArray(storedIds) ? storedIds.filter((id) => typeof id === 'string') : [];
  } catch {
    return [];
  }
}
