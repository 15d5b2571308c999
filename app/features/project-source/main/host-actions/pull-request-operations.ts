/*
 * Maps the names of pull request operations to handlers that check the payload of the cloud
 * service and call the checkout's pull request service. Reading operations pass the service's
 * answer on. Creating and merging also invalidate the git context of the checkout afterwards, so
 * that later reads see the change. Creation has a step before that: it loads the conversation,
 * then handles files that need consent under the project's git lock, and goes on to the pull
 * request after that has succeeded.
 */
import type { HostActionRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { isRecord } from '../../../../../base/common/is-record';
import { withProjectGitLock } from '../../../../../base/node/git';
import type { ModelSelection } from '../../../../shared/model-selection';
import type { ConversationRecord } from '../../contract/conversation-record';
import type { ConversationGitCalls } from '../workspace/git-context';
import type { GitContextService } from '../workspace/observation/git-context-service';
import type {
  PullRequestToCreate,
  PullRequestToMerge,
} from '../workspace/observation/pull-requests';
import {
  assertCommitNeedsNoConsent,
  deleteExcludedFilesFromWorktree,
} from '../workspace/own-work/user-consent';
import {
  getTextOrEmpty,
  type HostOperation,
  type HostPayload,
  invalidArgument,
} from './host-operation';

export interface PullRequestOperationServices {
  conversations: ConversationGitCalls;
  gitContextService: Pick<GitContextService, 'pullRequests' | 'invalidate'>;
  /**
   * Returns whether the conversation's commits could be pushed to a git host other than Vostrel Git, such as GitHub.
   */
  isSent: (checkout: string, conversationId: string) => Promise<boolean>;
}

/**
 * Applies before duplicates are removed, so 65 copies of one number are refused. The error message
 * in `numbersOf` repeats this limit and has to change with it.
 */
const MAX_NUMBERS = 64;
const METHODS = ['squash', 'merge', 'rebase'] as const;

/**
 * Nothing is converted: the string `'7'` is refused, as are 0, 1.5 and integers above 2^53 - 1.
 */
const isPositive = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) > 0;

function numberOf({ number }: HostPayload): number {
  if (isPositive(number)) return number;
  throw invalidArgument('number must be a positive integer.');
}

/**
 * One invalid number refuses the whole list. Duplicates are dropped in order of first appearance,
 * so [7, 3, 7] gives [7, 3].
 */
function numbersOf({ numbers }: HostPayload): number[] {
  // The check for an empty list is needed because `every` is true for an empty array.
  const hasValidLength =
    Array.isArray(numbers) && numbers.length > 0 && numbers.length <= MAX_NUMBERS;
  if (hasValidLength && numbers.every(isPositive)) return [...new Set(numbers)];
  throw invalidArgument('numbers must contain 1 to 64 positive integers.');
}

/**
 * Ties a merge to its destination. Any provider other than `vostrel`, including a missing one,
 * leads to the check by repository name.
 */
export const parseMergeAuthorization = (
  requestPayload: HostPayload,
): Pick<PullRequestToMerge, 'authorizedRepository' | 'managedForgeOnly'> =>
  getTextOrEmpty(requestPayload, 'sourceStorageProvider') === 'vostrel'
    ? { managedForgeOnly: true }
    : { authorizedRepository: getTextOrEmpty(requestPayload, 'authorizedRepository') };

/** Returns the properties of the pull request to create, as requested by the cloud service. */
export function parsePullRequestToCreate(
  payload: HostPayload,
  { conversationId }: HostActionRequest,
  conversation: ConversationRecord | null,
): PullRequestToCreate {
  // Makes an empty text and a missing one look alike, as null. The two branch names below don't
  // use it and stay strings.
  const text = (key: string) => getTextOrEmpty(payload, key) || null;
  // The flags need a real `true`, so the string `'true'` counts as false. A conversation id in the
  // payload takes precedence over that of the request.
  return {
    title: text('title'),
    body: text('body'),
    commitMessage: text('commitMessage'),
    branch: getTextOrEmpty(payload, 'branch'),
    baseBranch: getTextOrEmpty(payload, 'baseBranch'),
    draft: payload.draft === true,
    allowCreateAfterClosed: payload.allowCreateAfterClosed === true,
    projectId: conversation?.project_id ?? null,
    conversationId: text('conversationId') ?? conversationId,
    conversationTitle: text('conversationTitle'),
    latestUserText: text('latestUserText'),
    model_selection: isRecord(payload.model_selection)
      ? (payload.model_selection as unknown as ModelSelection)
      : null,
  };
}

/** Creates the operations for the pull requests of a conversation's checkout, for GitHub and Vostrel Git. */
export function createPullRequestOperations({
  conversations,
  gitContextService,
  isSent,
}: PullRequestOperationServices): Record<string, HostOperation> {
  const { pullRequests } = gitContextService;
  // Without a pull request service the operations don't exist at all, instead of failing one by
  // one when called.
  if (!pullRequests) return {};
  const branchOf = (payload: HostPayload) => ({
    branch: getTextOrEmpty(payload, 'branch'),
    baseBranch: getTextOrEmpty(payload, 'baseBranch') || null,
  });

  // Handlers without `async` throw on an invalid number at once rather than return a rejected
  // promise, so callers have to expect both. A lookup that finds no pull request isn't a failure:
  // `github.pr.get` then answers with `success: true` and `pr: null`.
  return {
    'repository.pr.list': ({ root, payload }) => pullRequests.list(root, numbersOf(payload)),
    'repository.pr.details': ({ root, payload }) =>
      pullRequests.readDetails(root, numberOf(payload)),
    'repository.pr.files': ({ root, payload }) => pullRequests.readFiles(root, numberOf(payload)),
    'github.pr.get': async ({ root, payload }) =>
      (await pullRequests.lookUp(root, branchOf(payload))) ?? {
        success: true,
        observation: 'none',
        pr: null,
        existing: false,
      },
    'github.pr.merge_state': ({ root, payload }) =>
      pullRequests.readMergeState(root, { number: numberOf(payload), ...branchOf(payload) }),

    'github.pr.create': async ({ root, payload, request, guest }) => {
      const conversation = await conversations.fetchConversationForPromptContext(
        request.conversationId,
      );
      const properties = parsePullRequestToCreate(payload, request, conversation);
      const isSentThere = (checkout: string) => isSent(checkout, request.conversationId);
      // Has to come before `create`: if it rejects, no pull request is made. A guest's excluded
      // files are removed from the worktree, whereas for the host the operation stops if the
      // commit needs consent.
      await withProjectGitLock(root, async () => {
        if (guest) await deleteExcludedFilesFromWorktree(root, isSentThere);
        else await assertCommitNeedsNoConsent(root, { isSent: isSentThere, isAlsoPushed: true });
      });
      const created = await pullRequests.create(root, { ...properties, guest });
      // Invalidating before `create` would let the old state be read again while the pull request
      // is still being made.
      gitContextService.invalidate(root);
      return created;
    },

    'github.pr.merge': async ({ root, payload, guest }) => {
      // An unknown method falls back to squashing. `expectedHead` is undefined both for the host
      // and for a guest without a mergeable commit, so `isForGuest` is needed to tell these two
      // apart.
      const merged = await pullRequests.merge(root, {
        number: Number(payload.number),
        method: METHODS.find((method) => method === payload.method) ?? 'squash',
        ...parseMergeAuthorization(payload),
        expectedHead: guest?.mergeableCommit ?? undefined,
        isForGuest: guest !== undefined,
      });
      gitContextService.invalidate(root);
      return merged;
    },
  };
}
