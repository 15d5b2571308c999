/*
 * Answers the cloud service's request for a code review of the work in a checkout. The request
 * passes through three stages: the named provider is checked against the checkout, the loose
 * payload becomes a typed checkpoint, and the pull request service carries out the review. If that
 * opened or synced a pull request, the pull request is also recorded on the conversation. The
 * provider check must stay first, so that a mismatched checkout is refused before the review
 * starts.
 */
import { readVostrelGitCheckout } from '../custody/managed-checkout';
import { validPrNumber } from '../workspace/actions/pull-request-metadata';
import type { CodeReviewAction } from '../workspace/observation/review-step';
import { storePullRequest } from './git-action-operations';
import {
  getTextOrEmpty,
  type HostOperation,
  type HostOperationCall,
  type HostPayload,
} from './host-operation';
import {
  type PullRequestOperationServices,
  parsePullRequestToCreate,
} from './pull-request-operations';

const UNAVAILABLE = 'The post-code source provider is unavailable.';

/**
 * Throws unless the provider named in the payload fits the checkout. For `vostrel`, the payload
 * must also give the remote URL that the checkout is read with. An absent or unknown provider is
 * refused.
 */
async function assertProvider(root: string, payload: HostPayload): Promise<void> {
  const { sourceStorageProvider: provider } = payload;
  if (provider === 'vostrel') {
    const url = getTextOrEmpty(payload, 'managedRemoteUrl');
    if (!url) throw new Error('The managed PR checkout differs from the authorized project.');
    if (await readVostrelGitCheckout(root, url)) return;
    throw new Error('The authorized Vostrel source has no verified managed PR handler.');
  }
  if (provider !== 'github') throw new Error(UNAVAILABLE);
  // Looks without a URL, so any Vostrel checkout that is found rules out `github`, whichever
  // remote it has.
  if (await readVostrelGitCheckout(root)) {
    throw new Error('The checkout source does not match the authorized provider.');
  }
}

/** Creates the operation for the code review that the cloud service makes after an agent has written code. */
export function createCodeReviewOperations({
  conversations,
  gitContextService,
}: PullRequestOperationServices): Record<string, HostOperation> {
  const checkpointOf = async ({
    payload,
    request,
  }: HostOperationCall): Promise<CodeReviewAction> => {
    const { findings } = payload;
    // A conversation that can't be fetched counts as null, so the review goes on without it.
    const conversation = await conversations
      .fetchConversationForPromptContext(request.conversationId)
      .catch(() => null);
    // The fields after the spread override those parsed for creating a pull request. Malformed
    // values fall back instead of throwing: an empty `baseBranch` becomes `main`, an empty
    // `previousSha` becomes null, the text `'true'` for `generatedText` counts as false, and
    // findings `['x', 3]` become `['x']`.
    return {
      ...parsePullRequestToCreate(payload, request, conversation),
      action: getTextOrEmpty(payload, 'action'),
      number: validPrNumber(payload.number),
      baseBranch: getTextOrEmpty(payload, 'baseBranch') || 'main',
      generatedText: payload.generatedText === true,
      verificationWarning: getTextOrEmpty(payload, 'verificationWarning'),
      verificationSummary: getTextOrEmpty(payload, 'verificationSummary'),
      reviewedSha: getTextOrEmpty(payload, 'reviewedSha'),
      previousSha: getTextOrEmpty(payload, 'previousSha') || null,
      findings: Array.isArray(findings)
        ? findings.filter((finding) => typeof finding === 'string')
        : [],
    };
  };

  return {
    async 'github.pr.post_code'(call) {
      const { root, payload, request } = call;
      await assertProvider(root, payload);
      const { pullRequests } = gitContextService;
      if (!pullRequests) throw new Error(UNAVAILABLE);
      const checkpoint = await checkpointOf(call);
      const result = await pullRequests.review(root, checkpoint);
      const { number, url, urlAliases, sha: headSha } = result;
      // Other actions, and results without a URL, leave the conversation and the Git context
      // untouched.
      if (url && (checkpoint.action === 'open' || checkpoint.action === 'sync')) {
        gitContextService.invalidate(root);
        const { branch: headBranch, baseBranch } = checkpoint;
        // The state is set here, not taken from the result. The branches come from the checkpoint,
        // so an omitted base is stored as `main`, while the head commit is the one that the review
        // returned.
        const pr = { number, url, urlAliases, state: 'OPEN', headBranch, baseBranch, headSha };
        // Ignores a failure to store the pull request, because the review itself has succeeded.
        await storePullRequest(root, request.conversationId, 'create-pr', pr, conversations).catch(
          () => {},
        );
      }
      return result;
    },
  };
}
