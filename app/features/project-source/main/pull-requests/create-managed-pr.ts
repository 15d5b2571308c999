/*
 * Publishes a checkout's branch as a pull request on the managed host, reusing an open one if
 * there is one. `prepareManagedPr` runs first and yields the pushed commit; the callback passed to
 * it also deals with work of this branch that was merged before. `publishPrWithDraft` then
 * receives callbacks for drafting the text and for writing. The two phases share `mergedHead`,
 * which the first callback sets and `readChanges` reads later to leave out merged work. A pull
 * request is returned only after the host reports it as open, with the expected branches and head.
 */
import { setTimeout } from 'node:timers/promises';
import type { ProviderRecord } from 'vostrel-sidecar-runtime/repository/response-validation';
import { GIT_LIST_MAX_OUTPUT_BYTES, runGit } from '../../../../../base/node/git';
import { fetchPinnedGitBranch } from '../custody/pinned-fetch';
import { managedGit } from '../custody/pinned-remote';
import { tryMergeMainBranch } from '../merged-work/continue-after-merge';
import { readPublicationBranchChanges } from '../publishing/publication-drafts';
import { publishPrWithDraft } from '../publishing/publish-pr';
import { readCheckoutStateForCommit } from '../publishing/publish-state';
import { generatedPrTextUpdate, type PullRequestText } from '../publishing/pull-request-text';
import { findAlreadyMergedCommitsOfChat } from '../workspace/actions/merged-chat-start';
import type {
  CreatedPullRequest,
  PullRequestToCreate,
} from '../workspace/observation/pull-requests';
import type { PullRequestDraftServices } from './commit-for-pr';
import type { ManagedHostClient } from './managed-host-client';
import { convertVostrelGitPr, isOpenPullRequestWithHead, matchesPr } from './managed-pull-request';
import { prepareManagedPr } from './prepare-managed-pr';
import { createNoChangesError, draftPrText } from './pull-request-drafts';

/**
 * With these values, `confirmHead` reads at most three more times and pauses 500 ms before each,
 * so the pauses add up to 1.5 seconds at most.
 */
const HEAD_READS = 3;
const HEAD_PAUSE_MS = 500;

/**
 * A missing title or body becomes an empty string. Trimming matches what `prepareWrite` does to
 * the drafted text, so outer whitespace alone doesn't count as a difference.
 */
const textOf = ({ title, body }: ProviderRecord): PullRequestText => ({
  title: String(title ?? '').trim(),
  body: String(body ?? '').trim(),
});

/** Creates a pull request for the checkout's branch, or updates the open one. */
export async function createVostrelGitPr(
  host: ManagedHostClient,
  request: PullRequestToCreate,
  draftServices: PullRequestDraftServices,
): Promise<CreatedPullRequest> {
  const { checkout } = host;
  const { repository, root } = checkout;
  const { branch, baseBranch: base, allowCreateAfterClosed } = request;
  const target = { repository, branch, base };
  // Stays undefined if no merged pull request is found. Then, as with null, `readChanges` searches
  // for the merged commits itself.
  let mergedHead: string | null | undefined;
  const pushedCommit = await prepareManagedPr(checkout, request, draftServices, async () => {
    const merged = await host.findMerged(target);
    if (!merged) return;
    mergedHead = merged.headSha;
    const head = await managedGit(root, ['rev-parse', 'HEAD']);
    // The checkout is still at the merged head, so there is nothing new to propose. Only a pull
    // request that is still open lets the process continue.
    if (head === merged.headSha) {
      const openPr = await host.find(target);
      if (!openPr) throw createNoChangesError(request);
    }
    const mergedWork = { merged, remote: checkout.remote, trunk: base };
    await tryMergeMainBranch(root, mergedWork, draftServices.resolveIdentity);
  });

  /**
   * Creates a pull request. If the request fails, checks whether the pull request exists: Vostrel Git may have created
   * it, and only its response was lost.
   */
  const create = (text: PullRequestText) =>
    host.ask({ action: 'create', head: branch, base, ...text }).catch(async (error) => {
      // A failed lookup counts as "not found", so that the caller sees the error of the creation
      // and not that of the lookup.
      const existingPr = await host.find(target).catch(() => null);
      if (existingPr) return existingPr;
      throw error;
    });

  const assertMatches = (pr: unknown): ProviderRecord => {
    if (matchesPr(pr, target) && pr.draft !== true) return pr;
    throw new Error('Vostrel Git returned a pull request for a different repository or branch.');
  };

  /** Reads the pull request again until it contains the pushed commit, which may take a moment. */
  const confirmHead = async (writtenPr: ProviderRecord, head: string): Promise<ProviderRecord> => {
    let pr = writtenPr;
    // Reads the variable `pr` on every call, so the loop condition sees the latest response.
    const isBehind = () => convertVostrelGitPr(pr, repository).headSha !== head;
    for (let read = 0; read < HEAD_READS && isBehind(); read += 1) {
      await setTimeout(HEAD_PAUSE_MS);
      pr = await host.read(Number(pr.number));
    }
    // Also runs when the first response was already up to date, because a matching head doesn't
    // prove that the pull request is open and has the right target.
    if (isOpenPullRequestWithHead(pr, target, head)) return pr;
    throw new Error('Vostrel Git has not confirmed the normal PR and pushed head.');
  };

  const readChanges = async () => {
    const baseRef = await fetchPinnedGitBranch(root, checkout.remote, base);
    const maxOutputBytes = GIT_LIST_MAX_OUTPUT_BYTES;
    const git = (args: readonly string[]) => runGit(args, root, { maxOutputBytes });
    const mergedWork = mergedHead
      ? { last: mergedHead }
      : await findAlreadyMergedCommitsOfChat(root, baseRef);
    return readPublicationBranchChanges(git, baseRef, mergedWork);
  };

  const readOpen = async () => {
    const openPr = await host.find(target);
    return openPr && textOf(openPr);
  };

  return publishPrWithDraft<CreatedPullRequest>({
    branch,
    remote: checkout.remote.url,
    pushedCommit,
    git: (args) => managedGit(root, args),
    readCheckout: () => readCheckoutStateForCommit(root),
    allowsUncommittedChanges: request.keepsChangesUncommitted,
    draft: () =>
      draftPrText(request, readChanges, readOpen, draftServices.generatePullRequestDraft),
    async prepareWrite({ title, body }, head) {
      const text = { title: title.trim(), body: body.trim() };
      const openPr = await host.find(target);
      if (openPr) assertMatches(openPr);
      // A closed pull request matters only if none is open and the request doesn't explicitly
      // allow another.
      if (!openPr && !allowCreateAfterClosed) {
        const closedPr = await host.find(target, 'closed');
        if (closedPr) {
          throw new Error(
            'A previous PR for this branch is closed. Create a new branch or explicitly allow another PR.',
          );
        }
      }
      // The checks above run before this function is handed over, and the host is changed only
      // when it is called.
      return async () => {
        const writtenPr = openPr ? await host.read(Number(openPr.number)) : await create(text);
        let pr = await confirmHead(assertMatches(writtenPr), head);
        // Only a pull request that was open before can need new text. For a new one the change is
        // empty, so no edit is sent.
        const change = openPr ? generatedPrTextUpdate(textOf(pr), text) : {};
        const metadataUpdated = Object.keys(change).length > 0;
        const number = Number(pr.number);
        if (metadataUpdated) {
          const edited = await host.ask({ action: 'edit', number, ...change });
          // Checks the edited response again, because the branch or state may have changed since
          // `confirmHead`.
          if (!isOpenPullRequestWithHead(edited, target, head)) {
            throw new Error('The updated PR differs from the bound branch.');
          }
          pr = edited;
        }
        return {
          success: true,
          pr: convertVostrelGitPr(pr, repository),
          metadataUpdated,
          existing: openPr !== null,
        };
      };
    },
  });
}
