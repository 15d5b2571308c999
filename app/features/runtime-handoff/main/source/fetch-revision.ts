import type { HandoffRevision } from '../../../../shared/runtime-handoff';
import { throwHandoffError } from './handoff-error';
import type { HandoffWorkspace } from './workspace';

/** Fetches a commit without changing the checkout. Throws if the branch on the host no longer points to this commit. */
export async function fetchRevision(
  { git, read, host }: HandoffWorkspace,
  { branch, sha }: HandoffRevision,
  branchChangedMessage: string,
): Promise<void> {
  const flags = ['--quiet', '--no-tags', '--no-recurse-submodules'];
  await git(['fetch', ...flags, '--', host.url, `refs/heads/${branch}`]);
  if ((await read('rev-parse', 'FETCH_HEAD')) !== sha) throwHandoffError(branchChangedMessage);
}
