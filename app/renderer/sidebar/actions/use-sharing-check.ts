/*
 * Runs the sharing check for the project whose menu is open and turns its progress and last result
 * into state for the menu. The effect starts an unforced check when the project's ID changes,
 * while `retry` starts a forced one.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { useLatestCallback } from '../../kit/use-latest-callback';
import { needsSharingCheck, SharingChecks } from '../../projects/sharing/sharing-checks';
import type { Project } from '../../services/cloud/projects/project';
import type { SharingState } from './sharing-hint';

/** When a project's menu opens, checks whether the project can be shared. */
export function useProjectSharingAvailability(
  project: Project | null,
  onProjectUpdated: (project: Project) => void,
): SharingState & { retry(project: Project): void } {
  const [checks] = useState(() => new SharingChecks());
  const running = useSyncExternalStore(checks.running.subscribe, checks.running.getSnapshot);
  const check = useLatestCallback(async (checked: Project, force: boolean) => {
    if (!needsSharingCheck(checked)) return;
    const result = await checks.check(checked, { force });
    // If the caller then passes in the updated project, the effect below doesn't run again,
    // because it depends on the ID and not on the object.
    if (result.status === 'available') onProjectUpdated(result.project);
  });
  const id = project?.id;
  // biome-ignore lint/correctness/useExhaustiveDependencies: must run only once for each opened menu
  useEffect(() => {
    if (project) void check(project, false);
  }, [id, check]);
  return {
    isChecking: id !== undefined && running.has(id),
    result: id === undefined ? null : checks.find(id),
    retry: (checked) => void check(checked, true),
  };
}
