import { getWindowStorage, readStoredText, writeStoredText } from './window-storage';
import { projectTabId } from './workspace-tabs';

const SELECTED_PROJECT_KEY = 'vostrel_active_project_id';

export const readSelectedProjectId = () =>
  readStoredText(getWindowStorage('localStorage'), SELECTED_PROJECT_KEY);

export const writeSelectedProjectId = (projectId: string | null) =>
  writeStoredText(getWindowStorage('localStorage'), SELECTED_PROJECT_KEY, projectId);

/**
 * Returns the project to open at startup: the one that the user selected last. If it no longer exists, returns the
 * project of the active tab. If there is no active tab, returns the project that was updated last.
 */
export function pickInitialProject<Project extends { id: string; updated_at?: string }>(
  projects: readonly Project[],
  savedProjectId: string | null,
  savedActiveTabId: string | null,
): Project | null {
  const savedProject =
    projects.find(({ id }) => id === savedProjectId) ??
    projects.find(({ id }) => projectTabId(id) === savedActiveTabId);
  if (savedProject) return savedProject;

  let latestProject: Project | null = null;
  for (const project of projects) {
    const isLater = (project.updated_at ?? '') > (latestProject?.updated_at ?? '');
    if (!latestProject || isLater) latestProject = project;
  }
  return latestProject;
}
