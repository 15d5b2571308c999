import type { HostActionRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import {
  GIT_MUTATION_COMMAND_TIMEOUT_MS,
  leaveOutSecrets,
  listWithGit,
  withProjectGitLock,
} from '../../../../../base/node/git';
import type { HidingRule } from '../../../../../base/node/hidden-file';
import { commitOf } from './guest-deed';

/** The files that are hidden from a guest, and that others could read after his commit. */
export async function listFilesShownByCommit(
  request: HostActionRequest,
  root: string,
  hides: HidingRule,
): Promise<string[]> {
  const extent = commitOf(request);
  if (!extent) return [];
  // No commit takes these along.
  await withProjectGitLock(root, () => leaveOutSecrets(root));
  const patient = { timeoutMs: GIT_MUTATION_COMMAND_TIMEOUT_MS };
  const list = (...args: string[]) => listWithGit([...args, '--no-renames', '-z'], root, patient);
  if (extent === 'staged') {
    const staged = await list('diff', '--cached', '--diff-filter=d', '--name-only');
    return staged.filter((path) => hides(path));
  }
  const status = ['--no-optional-locks', 'status', '--porcelain', '--untracked-files=all'];
  return (await list(...status)).flatMap((record) => {
    const [state, path] = [record.slice(0, 2), record.slice(3)];
    return !state.includes('D') && hides(path) ? [path] : [];
  });
}
