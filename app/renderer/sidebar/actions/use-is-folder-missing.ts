import { useEffect, useState } from 'react';
import type { Project } from '../../services/cloud/projects/project';
import { platformService } from '../../services/platform/platform-service';

/**
 * Returns whether the folder of the project whose menu is open doesn't exist anymore, because it was renamed or moved.
 */
export function useIsFolderMissing(project: Project | null): boolean {
  const path = project?.path;
  const [missing, setMissing] = useState<string | null>(null);
  useEffect(() => {
    if (!path) return;
    let isOver = false;
    platformService.listGitBranches(path, '').then(
      (answer) => {
        const isGone = !answer.success && 'code' in answer && answer.code === 'WORKTREE_MISSING';
        if (!isOver) setMissing(isGone ? path : null);
      },
      () => {},
    );
    return () => {
      isOver = true;
    };
  }, [path]);
  return Boolean(path) && missing === path;
}
