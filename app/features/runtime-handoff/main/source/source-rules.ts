import {
  couldCommittedFileContainSecrets,
  isSensitiveProjectPath,
} from '../../../../../base/common/sensitive-project-path';
import { splitAtNul } from '../../../../../base/node/git';
import {
  assertClean,
  assertRepository,
  assertSupportedAttributes,
  KNOWN_AND_NEW,
} from './checkout-checks';
import { throwHandoffError } from './handoff-error';
import { validateTree } from './managed-tree';
import type { SourceHost } from './source-host';
import type { HandoffWorkspace } from './workspace';

/**
 * Lists the files that differ from a commit. Leaves out files that may contain secrets, because these never leave this
 * computer.
 */
export async function changedFrom({ list }: HandoffWorkspace, commit: string): Promise<string[]> {
  const known = await list('diff', '--name-only', '-z', commit, '--');
  const fresh = await list('ls-files', '--others', '--exclude-standard', '-z');
  return [
    ...known.filter((path) => !couldCommittedFileContainSecrets(path)),
    ...fresh.filter((path) => !isSensitiveProjectPath(path)),
  ];
}

async function assertManagedClean(workspace: HandoffWorkspace): Promise<void> {
  const staged = await workspace.list('diff', '--cached', '--name-only', '-z', 'HEAD', '--');
  const changed = await changedFrom(workspace, 'HEAD');
  if (changed.length > 0 || staged.some((path) => !couldCommittedFileContainSecrets(path))) {
    throwHandoffError(
      'Local files changed since the cloud handoff. Reconcile them before returning; no files were overwritten.',
    );
  }
}

interface CheckoutChecks {
  /** Throws if the checkout contains work that a handoff can't save. */
  assertMovable(workspace: HandoffWorkspace): Promise<void>;
  assertClean(workspace: HandoffWorkspace): Promise<void>;
  assertCommit(workspace: HandoffWorkspace, commit: string): Promise<unknown>;
}

/** For each git host, the checks that a checkout must pass before its code can be transferred through that host. */
const RULES: Record<SourceHost['transport'], CheckoutChecks> = {
  github: {
    assertMovable: assertRepository,
    assertClean,
    assertCommit: async () => {},
  },
  forgejo: {
    assertMovable: async (workspace) =>
      assertSupportedAttributes(workspace, splitAtNul(await workspace.git(KNOWN_AND_NEW))),
    assertClean: assertManagedClean,
    assertCommit: validateTree,
  },
};

export const getCheckoutChecksForGitHost = ({ host }: HandoffWorkspace): CheckoutChecks =>
  RULES[host.transport];
