const KEY = 'custody.declinedProjects';

/** The projects of which the user wants no backup. */
export function readDeclinedProjects(): string[] {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(KEY) ?? '[]');
    return Array.isArray(kept) ? kept.filter((id) => typeof id === 'string') : [];
  } catch {
    return [];
  }
}
