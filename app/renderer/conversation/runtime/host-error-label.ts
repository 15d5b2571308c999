import { isTransientCode } from '../../services/cloud/host-operations/run-host-operation';

/** Returns a short label for an error that makes a project unavailable, or null if the error has no label. */
export function hostErrorLabel(code: string | null, isRemoteProject: boolean): string | null {
  if (isTransientCode(code ?? '')) {
    return isRemoteProject ? 'Host Desktop reconnecting…' : 'Resolving…';
  }
  if (code === 'INVALID_PATH') {
    return isRemoteProject ? 'Resolving host project…' : 'Resolving project…';
  }
  return code === 'WORKTREE_MISSING' ? 'Worktree missing' : null;
}
