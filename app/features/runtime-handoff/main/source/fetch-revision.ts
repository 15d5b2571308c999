import type { HandoffRevision } from '../../../../shared/runtime-handoff';
import { throwHandoffError } from './handoff-error';
import type { HandoffWorkspace } from './workspace';

/** Fetches a saved commit without changing the checkout. Throws if the branch on the host has another commit by now. */
export async function fetchRevision(
  { git, read, host }: HandoffWorkspace,
  { branch, sha }: HandoffRevision,
  branchChangedMessage: string,
): Promise<void> {
  const flags = ['--quiet', '--no-tags', '--no-recurse-submodules'];
  await git(['fetch', ...flags, '--', host.url, `refs/heads/${branch}`]);
  if ((await read('rev-parse', 'FETCH_HEAD')) !== sha) throwHandoffError(branchChangedMessage);
}
