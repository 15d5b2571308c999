import type { HandoffRevision } from '../../../../shared/runtime-handoff';
import { refuse } from './handoff-error';
import type { HandoffWorkspace } from './workspace';

/** Brings a saved commit here; the checkout stays as it is. */
export async function fetchRevision(
  { git, read, host }: HandoffWorkspace,
  { branch, sha }: HandoffRevision,
  movedOn: string,
): Promise<void> {
  const flags = ['--quiet', '--no-tags', '--no-recurse-submodules'];
  await git(['fetch', ...flags, '--', host.url, `refs/heads/${branch}`]);
  if ((await read('rev-parse', 'FETCH_HEAD')) !== sha) refuse(movedOn);
}
