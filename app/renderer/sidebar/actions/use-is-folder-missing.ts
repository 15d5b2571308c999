import { useEffect, useState } from 'react';
import type { Project } from '../../services/cloud/projects/project';
import { platformService } from '../../services/platform/platform-service';

/**
 * Returns whether a project's folder no longer exists, for example because it was moved. Checks this when the project's
 * menu opens.
 */
export function useIsFolderMissing(project: Project | null): boolean {
  const path = project?.path;
  const [missingPath, setMissingPath] = useState<string | null>(null);
  useEffect(() => {
    if (!path) return;
    let isCurrent = true;
    // Lists the branches only to check whether the folder exists. If it doesn't, this fails with the code
    // `WORKTREE_MISSING`.
    platformService.listGitBranches(path, '').then(
      (answer) => {
        const isMissing = !answer.success && 'code' in answer && answer.code === 'WORKTREE_MISSING';
        if (isCurrent) setMissingPath(isMissing ? path : null);
      },
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [path]);
  return Boolean(path) && missingPath === path;
}
