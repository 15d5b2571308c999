import { messageOf } from '../../../../../base/common/message-of';
import { withProjectGitLock } from '../../../../../base/node/git';
import type { PullRequestLookup } from '../../contract/pull-requests';
import type { BranchPullRequest, PullRequests } from '../workspace/observation/pull-requests';
import { type ManagedHostOptions, ManagedHostQuestions } from './ask-managed-host';
import { createManagedPr, type PullRequestWriting } from './create-managed-pr';
import { readExpectedBranch, readManagedCheckout } from './managed-checkout';
import { infoOfManagedPr, mergeObstacle } from './managed-pull-request';
import { mergeManagedPr } from './merge-managed-pr';

export interface ManagedPullRequestsOptions extends ManagedHostOptions {
  /** Without it none can be created. */
  writing?: PullRequestWriting;
}

async function lookUp(
  host: ManagedHostQuestions,
  { branch: expected, baseBranch }: BranchPullRequest,
): Promise<PullRequestLookup> {
  const { repository, root } = host.checkout;
  const branch = await readExpectedBranch(root, expected);
  const target = { repository, branch, base: baseBranch || 'main' };
  // Nobody proposes a branch to itself.
  const find = async (state: 'open' | 'closed') =>
    branch === target.base ? null : host.find(target, state);
  const pr = (await find('open')) ?? (await find('closed'));
  return {
    success: true,
    provider: 'vostrel',
    pr: pr && infoOfManagedPr(pr, repository),
    observation: pr ? 'found' : 'none',
    existing: pr !== null,
    scope: { repository, headOwner: repository.split('/')[0] ?? '', branch },
  };
}

const refuse = (error: string) => ({ success: false as const, error });
const failure = (error: unknown) => refuse(messageOf(error));

/** The pull requests of checkouts whose code Vostrel keeps; other checkouts have none here. */
export function createManagedPullRequests(options: ManagedPullRequestsOptions): PullRequests {
  const hostOf = async (checkout: string) => {
    const managed = await readManagedCheckout(checkout);
    return managed && new ManagedHostQuestions(managed, options);
  };
  const { writing } = options;
  return {
    async lookUp(checkout, branch) {
      const host = await hostOf(checkout);
      return host && lookUp(host, branch);
    },

    async readMergeState(checkout, { number }) {
      const host = await hostOf(checkout);
      if (!host) return refuse('This checkout has no pull requests.');
      const { repository } = host.checkout;
      const pr = await host.read(number);
      const reason = mergeObstacle(pr, repository);
      return { success: true, canMerge: !reason, reason, pr: infoOfManagedPr(pr, repository) };
    },

    merge: (checkout, { number, method }) =>
      withProjectGitLock(checkout, async () => {
        const host = await hostOf(checkout);
        if (!host) return refuse('Merge this pull request where the repository is hosted.');
        return mergeManagedPr(host, number, method);
      }).catch(failure),

    ...(writing && {
      create: (checkout, request) =>
        withProjectGitLock(checkout, async () => {
          const host = await hostOf(checkout);
          if (!host) return refuse('Create pull requests where this repository is hosted.');
          return createManagedPr(host, request, writing);
        }).catch(failure),
    }),
  };
}
