import type { HostActionRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import {
  GIT_MUTATION_COMMAND_TIMEOUT_MS,
  leaveOutSecrets,
  listWithGit,
  withProjectGitLock,
} from '../../../../../base/node/git';
import type { HidingRule } from '../../../../../base/node/hidden-file';
import { listUnaskedFiles } from '../workspace/actions/settle-own-files';
import { readablePath } from '../workspace/checkpoints/checkpoint-git';
import { commitOf } from './guest-deed';

/**
 * The files that others could read only after a guest's commit: those that are hidden from him, and the
 * host's own that came along into the chat's worktree.
 */
export async function listFilesShownByCommit(
  request: HostActionRequest,
  root: string,
  hides: HidingRule,
): Promise<string[]> {
  const extent = commitOf(request);
  if (!extent) return [];
  // No commit takes these along.
  await withProjectGitLock(root, () => leaveOutSecrets(root));
  const own = new Set([...(await listUnaskedFiles(root)).keys()].map(readablePath));
  const isShown = (path: string) => hides(path) || own.has(path);
  const patient = { timeoutMs: GIT_MUTATION_COMMAND_TIMEOUT_MS };
  const list = (...args: string[]) => listWithGit([...args, '--no-renames', '-z'], root, patient);
  if (extent === 'staged') {
    const staged = await list('diff', '--cached', '--diff-filter=d', '--name-only');
    return staged.filter(isShown);
  }
  const status = ['--no-optional-locks', 'status', '--porcelain', '--untracked-files=all'];
  return (await list(...status)).flatMap((record) => {
    const [state, path] = [record.slice(0, 2), record.slice(3)];
    return !state.includes('D') && isShown(path) ? [path] : [];
  });
}
