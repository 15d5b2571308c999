import { useEffect, useState } from 'react';
import type { Project } from '../../services/cloud/projects/project';
import { platformService } from '../../services/platform/platform-service';

/**
 * Returns whether the folder of the project whose menu is open doesn't exist anymore, because it was renamed or moved.
 */
export function useIsFolderMissing(project: Project | null): boolean {
  const path = project?.path;
  const [missingPath, setMissingPath] = useState<string | null>(null);
  useEffect(() => {
    if (!path) return;
    let isCurrent = true;
    // Listing the branches fails with this code if the folder doesn't exist.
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
