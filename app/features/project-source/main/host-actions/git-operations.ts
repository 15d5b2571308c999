/*
 * Carries out the git requests of the cloud service in a conversation's checkout: reading state
 * and diffs, committing, pushing, fetching, pulling, reverting and switching branches. Each
 * handler first parses its payload, and those that change history also compare the checked-out
 * branch or resolve the authorized remote before they touch anything. Commit, fetch and pull hold
 * the project's git lock from the first read to the final status, so the status they return
 * describes their own result. Requests of a collaborator carry a guest, whose rules hide files and
 * limit what may be committed or pulled.
 */
import type { HostActionRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import {
  commitWithoutNewEnvFiles,
  type GitRunOptions,
  withProjectGitLock,
} from '../../../../../base/node/git';
import type { GitFileActionResult } from '../../contract/diffs';
import type { GitPublishState } from '../../contract/publish-state';
import { fetchPinnedGitBranch, getGitUrlAndEnvironment } from '../custody/pinned-fetch';
import { fastForward, fetchAndFastForward } from '../merged-work/fast-forward';
import { createGitCommit, findCommitObstacle } from '../publishing/commit';
import { validateCommitFileScope } from '../publishing/commit-scope';
import {
  assertPublicationCommitSnapshot,
  draftCommitMessageUnlessFilesChange,
  readPublicationCommitInspection,
} from '../publishing/commit-snapshot';
import { commitWithDraft } from '../publishing/commit-with-draft';
import { readCheckoutStateForCommit, readGitPublishState } from '../publishing/publish-state';
import { type GitPushTarget, pushGitBranch } from '../publishing/push';
import type { GitActionRunServices } from '../workspace/actions/run-git-action';
import { draftGitCommitMessageForProject } from '../workspace/actions/suggest-commit-message';
import { revertProjectFile, stageProjectFile } from '../workspace/diffs/file-actions';
import {
  readGitDiff,
  readGitDiffFile,
  readGitDiffList,
  readGitDiffStatus,
} from '../workspace/diffs/git-diffs';
import { buildLocalContext } from '../workspace/git-context';
import {
  assertCommitNeedsNoConsent,
  deleteExcludedFilesFromWorktree,
  type IsSentToExternalHost,
} from '../workspace/own-work/user-consent';
import {
  listGitBranchesForProject,
  switchGitBranchForProject,
} from '../workspace/worktrees/branches';
import { authorizedGitTarget, getAuthorizedRemoteBranch } from './authorized-target';
import type { GitActionServices } from './git-action-operations';
import {
  createHiddenFileAccessError,
  getFilePath,
  getTrimmedText,
  type HostOperation,
  type HostOperationCall,
  type HostPayload,
  invalidArgument,
  parseChoice,
  staleState,
} from './host-operation';

const MAX_SAVED_MESSAGE_LENGTH = 4096;

const diffMode = ({ mode }: HostPayload) =>
  parseChoice(mode, ['unstaged', 'staged'], 'Unsupported git diff mode.');
/**
 * Accepts committed changes in addition to the two modes of diffMode. Operations that concern the
 * working tree or the index call diffMode directly, without this extra choice.
 */
const changesMode = (payload: HostPayload) =>
  payload.mode === 'committed' ? 'committed' : diffMode(payload);
export const parseFileRevertMode = ({ mode }: HostPayload) =>
  parseChoice(mode, ['unstaged', 'staged', 'untracked'], 'Unsupported git revert mode.');

/**
 * An empty current name stands for a checkout without a branch, so the text then reads, for
 * example, “changed from main to detached HEAD”.
 */
const branchMoved = (expected: string, current: string) =>
  `The checked-out branch changed from ${expected} to ${current || 'detached HEAD'}.`;

/** Reads the checkout's state. Fails if it is no longer on the branch that the caller expects. */
async function readExpectedState(root: string, expected: string): Promise<GitPublishState> {
  const state = await readCheckoutStateForCommit(root);
  // An empty expectation skips the comparison, so callers that name no branch work on whatever is
  // checked out.
  if (expected && state.branch !== expected) throw new Error(branchMoved(expected, state.branch));
  return state;
}

/**
 * Turns a failed file action into a thrown error, since callers of an operation expect failures as
 * exceptions. An error text of nothing but spaces is replaced by the default message.
 */
function toResponse(result: GitFileActionResult, defaultMessage: string): object {
  if (result.success) return { success: true };
  throw invalidArgument(result.error.trim() || defaultMessage);
}

/**
 * Creates an operation that fetches or pulls the checked-out branch. The operation fails if the checkout's remote isn't
 * the repository that the cloud service has authorized.
 */
const syncBranch =
  (update: (call: HostOperationCall, target: GitPushTarget) => Promise<unknown>): HostOperation =>
  (call) =>
    withProjectGitLock(call.root, async () => {
      const { root, payload } = call;
      // Resolved inside the lock and before the update. If this throws, nothing has been fetched
      // and the branch hasn't moved.
      const target = await getAuthorizedRemoteBranch(root, payload);
      await update(call, target);
      return { status: await readCheckoutStateForCommit(root) };
    });

/** Returns the options for a push to exactly this target, with the credentials for its address. */
const getPushOptions = (target: GitPushTarget, root: string) => ({
  target,
  strictRemoteUrl: true,
  // Adds credentials only for HTTPS. Over SSH, git uses the user's own keys.
  ...(target.url.startsWith('https:') && {
    resolveTransport: (url: string) => getGitUrlAndEnvironment('push', url, root),
  }),
});

/** Creates the git operations that the cloud service can request for a conversation's checkout. */
export function createGitOperations(
  services: Pick<
    GitActionRunServices,
    'getAllowedProjectRoots' | 'generateCommitDraft' | 'resolveIdentity'
  > &
    Pick<GitActionServices, 'isSent'> &
    Pick<GitRunOptions, 'env'>,
): Record<string, HostOperation> {
  // The roots stay a function that is called anew for each read, so a later change to the allowed
  // folders applies without creating the operations again.
  const { getAllowedProjectRoots: roots, resolveIdentity } = services;
  // Binds the conversation of one request, because the consent checks pass only the checkout.
  const isSentFor =
    ({ conversationId }: HostActionRequest): IsSentToExternalHost =>
    (checkout) =>
      services.isSent(checkout, conversationId);

  const inspectChanges = async ({ root, payload, guest }: HostOperationCall) => {
    // The inspection reads both diffs itself, with the unstaged one as the main result. Another
    // mode would therefore contradict what is returned.
    if (diffMode(payload) !== 'unstaged') {
      throw invalidArgument('Commit inspection requires unstaged mode.');
    }
    const inspect = async () => {
      const unstaged = await readGitDiff(root, 'unstaged', roots(), {
        isHidden: guest?.hides,
      });
      // Takes just the diff text. All other fields of the response describe the unstaged changes.
      const { diff: stagedDiff } = await readGitDiff(root, 'staged', roots(), {
        isHidden: guest?.hides,
      });
      return { ...unstaged, stagedDiff };
    };
    // Uses the same wrapper as the commit below, so the snapshot that a caller gets here and the
    // later comparison with it are made under the same conditions.
    return commitWithoutNewEnvFiles(root, () => readPublicationCommitInspection(root, inspect));
  };

  // Commits with the given message or a drafted one. The order matters: the branch, message and
  // file scope are checked first, then consent is settled, and only then is anything drafted or
  // committed. The lock is held throughout, even while a draft is being written.
  const commit: HostOperation = ({ root, payload, request, guest }) =>
    withProjectGitLock(root, async () => {
      const expectedBranch = getTrimmedText(payload, 'expectedBranch');
      const initialState = await readExpectedState(root, expectedBranch);
      const givenMessage = getTrimmedText(payload, 'message');
      const canBeSaved = givenMessage && givenMessage.length <= MAX_SAVED_MESSAGE_LENGTH;
      // An automatic save can't fall back to a draft. A message of 4096 characters passes, while
      // one of 4097 or an empty one fails. Without this flag, a longer message isn't rejected
      // here, and an empty one leads to a draft.
      if (payload.postCodeAction === true && !canBeSaved) {
        throw new Error(
          'A commit message of at most 4096 characters is required for automatic save.',
        );
      }
      const { changedFiles: scope, expectedCommitSnapshot: snapshot } = payload;
      // An undefined scope stays undefined, which differs from an empty list. Any other value,
      // including null, has to pass the validation.
      const changedFiles = scope === undefined ? undefined : validateCommitFileScope(scope);
      const isSent = isSentFor(request);
      // If a collaborator commits, the user has already approved the request, so don't ask the user again. Only leave
      // out the excluded files.
      if (guest) await deleteExcludedFilesFromWorktree(root, isSent);
      else
        await assertCommitNeedsNoConsent(root, {
          staged: changedFiles,
          isSent,
          isAlsoPushed: false,
        });

      const commitWith = async (message: string) => {
        // Checks the branch again, because drafting takes time and the lock doesn't stop a user's
        // own git commands. If no branch was expected, the one from the start counts: a request
        // that began on “feature” fails if “main” is checked out by now.
        await readExpectedState(root, expectedBranch || initialState.branch);
        return commitWithoutNewEnvFiles(root, async () => {
          // Compared directly before the commit, so that files changed since the caller's
          // inspection aren't committed unseen. Callers that send no snapshot skip this.
          if (snapshot !== undefined) await assertPublicationCommitSnapshot(root, snapshot);
          return createGitCommit(root, message, { changedFiles, resolveIdentity, guest });
        });
      };
      const draft = () =>
        draftGitCommitMessageForProject(
          root,
          {
            branch: expectedBranch || null,
            conversation_title: null,
            model_selection: null,
            funding_conversation_id: request.conversationId,
          },
          services,
          { guest },
        );
      const draftAndCommit = async () => {
        // Looked up before drafting, so that no message is generated for a commit that can't be
        // made.
        const obstacle = await findCommitObstacle(root, { resolveIdentity });
        if (obstacle) throw new Error(obstacle);
        const draftOnce = () => draftCommitMessageUnlessFilesChange(root, draft);
        // The commit still goes through commitWith, so a drafted message gets the same branch and
        // snapshot checks as a given one.
        return commitWithDraft(root, initialState, draftOnce, commitWith, { guest });
      };
      const result = givenMessage ? await commitWith(givenMessage) : await draftAndCommit();
      if (!result.success) throw new Error(result.error || 'Commit failed.');
      return { commit: result.commit, status: await readCheckoutStateForCommit(root) };
    });

  return {
    'git.status': ({ root }) => readGitPublishState(root),
    'git.diff': (call) =>
      call.payload.includeCommitSnapshot === true
        ? inspectChanges(call)
        : readGitDiff(call.root, changesMode(call.payload), roots(), {
            isHidden: call.guest?.hides,
          }),
    'git.diff_list': async ({ root, payload }) =>
      readGitDiffList(root, changesMode(payload), roots()),
    'git.diff_file': async ({ root, payload, guest }) => {
      const path = getFilePath(payload);
      const mode = changesMode(payload);
      // Tests for the key rather than its value, so an old path that is present but invalid is
      // still examined by getFilePath.
      const oldPath = 'oldPath' in payload ? getFilePath(payload, 'oldPath') : undefined;
      // Both names count, because the diff of a renamed file can show content from its hidden
      // former path. The check comes before the diff is read.
      if (guest?.hides(path) || guest?.hides(oldPath ?? '')) throw createHiddenFileAccessError();
      return readGitDiffFile(root, path, mode, roots(), oldPath, guest?.hides);
    },
    'git.diff_status': async ({ root, payload }) =>
      readGitDiffStatus(root, getFilePath(payload), diffMode(payload), roots()),
    'git.context': async ({ root }) => ({ success: true, context: await buildLocalContext(root) }),
    'git.branches': async ({ root, payload }) => ({
      success: true,
      ...(await listGitBranchesForProject(root, getTrimmedText(payload, 'query'))),
    }),
    'git.commit': commit,
    'git.push': async ({ root, payload, request, guest }) => {
      const state = await readExpectedState(root, getTrimmedText(payload, 'expectedBranch'));
      const target = await authorizedGitTarget(root, payload, state);
      const isSent = isSentFor(request);
      // A push commits no files, so the staged list is empty and the consent check is about what
      // would leave this computer. isPush is true only if no authorized target was found.
      const extent = { staged: [], isSent, isAlsoPushed: true, isPush: !target };
      if (!guest) await assertCommitNeedsNoConsent(root, extent);
      // With a target, the push is tied to exactly that remote and address. Without one, the
      // options are empty and pushGitBranch determines the destination.
      const result = await pushGitBranch(root, target ? getPushOptions(target, root) : {});
      if (!result.success) throw new Error(result.error || 'Push failed.');
      return { upstreamSet: result.upstreamSet, status: await readCheckoutStateForCommit(root) };
    },
    'git.fetch': syncBranch(({ root }, { remote: name, url, branch }) =>
      fetchPinnedGitBranch(root, { name, url }, branch),
    ),
    'git.pull': syncBranch(({ root, guest }, { remote: name, url, branch }) =>
      fetchAndFastForward(root, { name, url }, branch, fastForward, guest?.mergeableCommit),
    ),
    'git.stage_file': async ({ root, payload }) =>
      toResponse(await stageProjectFile(root, getFilePath(payload)), 'Failed to stage file.'),
    'git.revert_file': async ({ root, payload }) => {
      const path = getFilePath(payload);
      // The mode is parsed before the call, so an unsupported one fails without changing the file.
      const result = await revertProjectFile(root, path, parseFileRevertMode(payload));
      return toResponse(result, 'Failed to revert file.');
    },
    'git.switch_branch': async ({ root, payload }) => {
      const expectedBranch = getTrimmedText(payload, 'expectedBranch');
      // Optional, as for a commit, but a mismatch is reported as stale state, which lets the
      // caller tell it from other failures.
      if (expectedBranch) {
        const { branch: currentBranch } = await buildLocalContext(root);
        if (currentBranch !== expectedBranch) {
          throw staleState(branchMoved(expectedBranch, currentBranch));
        }
      }
      const branch = getTrimmedText(payload, 'branch');
      const newBranch = getTrimmedText(payload, 'newBranch');
      // One of the two names is enough. A base branch alone isn't: a payload with only baseBranch
      // “main” fails here, before any checkout.
      if (!branch && !newBranch) throw invalidArgument('Branch is required.');
      const baseBranch = getTrimmedText(payload, 'baseBranch');
      const switched = await switchGitBranchForProject(root, { branch, newBranch, baseBranch });
      return { success: true, ...switched };
    },
  };
}
