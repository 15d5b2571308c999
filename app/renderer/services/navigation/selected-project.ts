import { getWindowStorage, readStoredText, writeStoredText } from './window-storage';
import { projectTabId } from './workspace-tabs';

const SELECTED_PROJECT_KEY = 'vostrel_active_project_id';

export const readSelectedProjectId = () =>
  readStoredText(getWindowStorage('localStorage'), SELECTED_PROJECT_KEY);

export const writeSelectedProjectId = (projectId: string | null) =>
  writeStoredText(getWindowStorage('localStorage'), SELECTED_PROJECT_KEY, projectId);

/**
 * Returns the project to open at startup: the project that the user selected last, else the project of the last active
 * tab, else the project that was updated last.
 */
export function pickInitialProject<Project extends { id: string; updated_at?: string }>(
  projects: readonly Project[],
  savedProjectId: string | null,
  savedActiveTabId: string | null,
): Project | null {
  const chosen =
    projects.find(({ id }) => id === savedProjectId) ??
    projects.find(({ id }) => projectTabId(id) === savedActiveTabId);
  if (chosen) return chosen;
  const [first = null, ...others] = projects;
  return others.reduce(
    (latest, project) =>
      latest && (project.updated_at ?? '') > (latest.updated_at ?? '') ? project : latest,
    first,
  );
}
