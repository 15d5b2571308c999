import { isTransientCode } from '../../services/cloud/host-operations/run-host-operation';

/** Returns a short label for an error that keeps a project from being reached, or null if it needs none. */
export function hostErrorLabel(code: string | null, isRemoteProject: boolean): string | null {
  if (isTransientCode(code ?? '')) {
    return isRemoteProject ? 'Host Desktop reconnecting…' : 'Resolving…';
  }
  if (code === 'INVALID_PATH') {
    return isRemoteProject ? 'Resolving host project…' : 'Resolving project…';
  }
  return code === 'WORKTREE_MISSING' ? 'Worktree missing' : null;
}
