/*
 * Works out from the sidebar state whether the projects are known, missing or unreadable, and
 * hands each result to a callback of the frame. Each callback has its own effect, so it runs again
 * only if its value or the function itself changes.
 */
import { useEffect } from 'react';
import type { AppSidebarProps } from './app-sidebar-props';
import type { SidebarState } from './sidebar-state';

/** Null while nobody knows whether the user has a project. */
export function emptyWorkspaceState({
  projects,
  isLoading,
  projectsLoadFailed,
}: Pick<SidebarState, 'projects' | 'isLoading' | 'projectsLoadFailed'>): boolean | null {
  return isLoading || projectsLoadFailed ? null : projects.length === 0;
}

/** Tells the frame which projects there are. */
export function useWorkspaceReports(
  state: SidebarState,
  isAdding: boolean,
  retry: () => void,
  frame: AppSidebarProps,
): void {
  const { onEmptyWorkspaceChange, onProjectsChange, onProjectsUnreadable } = frame;
  const { projects, projectsLoadFailed } = state;
  const isEmpty = emptyWorkspaceState(state);
  // While a project is being added, the list counts as unknown and the frame gets null.
  const isSettled = isEmpty !== null && !isAdding;
  // If loading fails but earlier projects are still in the list, no retry is offered.
  const isUnreadable = projectsLoadFailed && projects.length === 0;
  useEffect(() => onEmptyWorkspaceChange(isEmpty), [onEmptyWorkspaceChange, isEmpty]);
  useEffect(
    () => onProjectsChange(isSettled ? projects : null),
    [onProjectsChange, isSettled, projects],
  );
  useEffect(
    () => onProjectsUnreadable(isUnreadable ? retry : null),
    [onProjectsUnreadable, isUnreadable, retry],
  );
}
