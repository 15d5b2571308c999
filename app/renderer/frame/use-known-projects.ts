/*
 * Collects what the sidebar reports about the projects it loads, so that the window can use the
 * same list without loading it again.
 */
import { useState } from 'react';
import type { Project } from '../services/cloud/projects/project';
import type { AppSidebarProps } from '../sidebar/app-sidebar-props';

export function useProjectsFromSidebar() {
  const [projects, setProjects] = useState<readonly Project[] | null>(null);
  const [isWorkspaceEmpty, setIsWorkspaceEmpty] = useState<boolean | null>(null);
  const [retryProjects, setRetryProjects] = useState<(() => void) | null>(null);
  // Kept in state so that the sidebar gets the same callbacks at every rendering.
  const [reports] = useState<
    Pick<AppSidebarProps, 'onEmptyWorkspaceChange' | 'onProjectsChange' | 'onProjectsUnreadable'>
  >(() => ({
    onEmptyWorkspaceChange: setIsWorkspaceEmpty,
    onProjectsChange: setProjects,
    // React calls a function passed to a setter as an updater, so the retry function is wrapped to
    // be stored instead of run.
    onProjectsUnreadable: (retry) => setRetryProjects(() => retry),
  }));
  return { projects, isWorkspaceEmpty, retryProjects, reports };
}
