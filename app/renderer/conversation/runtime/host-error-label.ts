import { isTransientCode } from '../../services/cloud/host-operations/run-host-operation';

/** The short word for a host that could not answer; null for what is no matter of the host. */
export function hostErrorLabel(code: string | null | undefined, isRemote: boolean): string | null {
  if (!code) return null;
  if (isTransientCode(code)) return isRemote ? 'Host Desktop reconnecting…' : 'Resolving…';
  if (code === 'INVALID_PATH') {
    return isRemote ? 'Resolving host project…' : 'Resolving project…';
  }
  return code === 'WORKTREE_MISSING' ? 'Worktree missing' : null;
}
