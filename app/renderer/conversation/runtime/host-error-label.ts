import { isTransientCode } from '../../services/cloud/host-operations/run-host-operation';

/** What keeps a project from being reached, in a few words; null where there is nothing to say. */
export function hostErrorLabel(code: string | null, isRemoteProject: boolean): string | null {
  if (isTransientCode(code ?? '')) {
    return isRemoteProject ? 'Host Desktop reconnecting…' : 'Resolving…';
  }
  if (code === 'INVALID_PATH') {
    return isRemoteProject ? 'Resolving host project…' : 'Resolving project…';
  }
  return code === 'WORKTREE_MISSING' ? 'Worktree missing' : null;
}
