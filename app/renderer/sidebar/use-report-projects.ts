import { useEffect } from 'react';
import type { AppSidebarProps } from './app-sidebar-props';
import type { SidebarState } from './sidebar-state';

/** Returns whether the user has no projects, or null while that is unknown. */
export function emptyWorkspaceState({
  projects,
  isLoading,
  projectsLoadFailed,
}: Pick<SidebarState, 'projects' | 'isLoading' | 'projectsLoadFailed'>): boolean | null {
  return isLoading || projectsLoadFailed ? null : projects.length === 0;
}

/**
 * Reports the list of projects through the sidebar's callbacks: `onProjectsChange` receives the projects, or null while
 * they are unknown. `onProjectsUnreadable` receives a retry function if loading fails.
 */
export function useProjectListCallbacks(
  sidebarState: SidebarState,
  isAddingProject: boolean,
  retryLoadingProjects: () => void,
  sidebarCallbacks: AppSidebarProps,
): void {
  const { onEmptyWorkspaceChange, onProjectsChange, onProjectsUnreadable } = sidebarCallbacks;
  const { projects, projectsLoadFailed } = sidebarState;
  const isEmpty = emptyWorkspaceState(sidebarState);
  const isSettled = isEmpty !== null && !isAddingProject;
  const isUnreadable = projectsLoadFailed && projects.length === 0;
  useEffect(() => onEmptyWorkspaceChange(isEmpty), [onEmptyWorkspaceChange, isEmpty]);
  useEffect(
    () => onProjectsChange(isSettled ? projects : null),
    [onProjectsChange, isSettled, projects],
  );
  useEffect(
    () => onProjectsUnreadable(isUnreadable ? retryLoadingProjects : null),
    [onProjectsUnreadable, isUnreadable, retryLoadingProjects],
  );
}
