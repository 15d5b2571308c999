/*
 * Sends Git commands to a chat's host and turns each outcome into an object with a `success` flag.
 * An outcome with `error` becomes an IPC failure; otherwise the fields of its `result` are read
 * one by one, except in `runGitAction`, which passes them on whole. Staging and reverting share
 * `runChange`, while publishing also demands a complete receipt. No state is kept between calls.
 */
import type { GitBranchSwitchRequest } from '../../../../features/project-source/contract/branches';
import type { GitRevertMode } from '../../../../features/project-source/contract/diffs';
import type { GitActionRequest } from '../../../../features/project-source/contract/git-actions';
import { createIpcFailure } from '../../../../shared/ipc-failure';
import { asBoolean, asRecord, asText } from './response-fields';
import { type HostOperationRequest, runHostOperation } from './run-host-operation';

/** Git operations that change the checkout of a chat whose agents work on another computer. */

/**
 * The branch that was checked out when the user chose the action. The host refuses the action if another branch is
 * checked out by now.
 */
type ExpectedBranch = { expectedBranch?: string | null };

/**
 * The conversation ID is a separate argument of `runGitAction`, and the payload contains no
 * project path.
 */
type HostGitAction = Omit<GitActionRequest, 'conversationId' | 'projectPath'> & {
  conversationTitle?: string | null;
};

/** Runs an operation on the host. The result only says whether the operation succeeded. */
async function runChange(conversationId: string, request: HostOperationRequest) {
  const outcome = await runHostOperation(conversationId, request);
  if ('error' in outcome) return createIpcFailure(outcome.error);
  const { success, error } = outcome.result;
  // A result without `success` counts as successful, because the outcome had no error. An explicit
  // false is kept, together with the host's error text.
  return { success: asBoolean(success) ?? true, error: asText(error) };
}

/**
 * Reads where a cloud sandbox has pushed its work: the repository and the commit. Returns null if the response is
 * incomplete.
 */
function readPublishReceipt(result: Readonly<Record<string, unknown>>) {
  const branch = asText(result.branch);
  const expectedSha = asText(result.expectedSha);
  // Both kinds of receipt need the branch and the commit, so this check comes before the source is
  // considered.
  if (!expectedSha || !branch) return null;
  // This source is identified by a project ID, and only the branch `main` is accepted: a receipt
  // for `develop` gives null even if all its fields are there.
  if (result.sourceProvider === 'vostrel') {
    const forgeProjectId = asText(result.forgeProjectId);
    return forgeProjectId && branch === 'main'
      ? { sourceProvider: 'vostrel' as const, forgeProjectId, branch, expectedSha }
      : null;
  }
  // Any other source needs the full repository name, and its branch may have any name.
  const repositoryFullName = asText(result.repositoryFullName);
  return repositoryFullName ? { repositoryFullName, branch, expectedSha } : null;
}

export const gitChanges = {
  /** Commits and pushes the work of a chat. Works only while the chat runs in the cloud. */
  async publishCloudSource(conversationId: string) {
    const outcome = await runHostOperation(conversationId, {
      name: 'git.publish',
      fallback: 'Could not save and push the cloud workspace.',
    });
    if ('error' in outcome) return createIpcFailure(outcome.error);
    const receipt = readPublishReceipt(outcome.result);
    // A missing receipt is reported as a failure although the host reported no error, so a
    // successful result always names the commit.
    return receipt
      ? { success: true as const, ...receipt }
      : createIpcFailure('Cloud Git returned an incomplete publish receipt.');
  },

  stageFile: (conversationId: string, filePath: string) =>
    runChange(conversationId, {
      name: 'git.stage_file',
      payload: { filePath },
      actionPrefix: 'git-stage-file',
      fallback: 'Failed to stage file on the host desktop.',
    }),

  // The mode defaults to `unstaged`, so a caller that reverts an untracked file must pass
  // `untracked` itself.
  revertFile: (conversationId: string, filePath: string, mode: GitRevertMode = 'unstaged') =>
    runChange(conversationId, {
      name: 'git.revert_file',
      payload: { filePath, mode },
      actionPrefix: 'git-revert-file',
      fallback: 'Failed to revert file on the host desktop.',
    }),

  async runGitAction(conversationId: string, request: HostGitAction) {
    const { operation, commitMessage, expectedBranch, latestUserText } = request;
    const { includesUncommittedFiles, isPushedNext, ownFiles, sendsOwnCommits } = request;
    // The conditional spreads leave a key out instead of sending an empty value.
    // `includesUncommittedFiles` and `latestUserText` are compared with undefined, so false and an
    // empty text still reach the host, whereas an empty `commitMessage` does not. The title and
    // the model selection are always there, as null if unset, and the pull request fields go only
    // with `merge-pr`.
    const outcome = await runHostOperation(conversationId, {
      name: 'git.action',
      payload: {
        operation,
        ...(expectedBranch && { expectedBranch }),
        ...(operation === 'merge-pr' && {
          prNumber: request.prNumber,
          prHeadSha: request.prHeadSha,
        }),
        conversationTitle: request.conversationTitle ?? null,
        ...(latestUserText !== undefined && { latestUserText }),
        ...(commitMessage && { commitMessage }),
        ...(ownFiles && { ownFiles }),
        ...(includesUncommittedFiles !== undefined && { includesUncommittedFiles }),
        ...(isPushedNext && { isPushedNext }),
        ...(sendsOwnCommits && { sendsOwnCommits }),
        modelSelection: request.defaultModelSelection ?? null,
      },
      actionPrefix: `git-action-${operation}`,
      fallback: 'Git action returned an unsupported result.',
    });
    if ('error' in outcome) {
      const { error, conversation } = outcome;
      // The failure carries the conversation only if the outcome has one, so callers can test for
      // the key.
      return { ...createIpcFailure(error), ...(conversation && { conversation }) };
    }
    // The default applies only to undefined: a missing `success` becomes true, but null becomes
    // false through `Boolean`.
    const { success = true } = outcome.result;
    // `success` comes after the spread, so that the boolean replaces the host's raw value.
    return { ...outcome.result, success: Boolean(success) };
  },

  async switchGitBranch(conversationId: string, request: GitBranchSwitchRequest & ExpectedBranch) {
    const { branch, newBranch, baseBranch, expectedBranch } = request;
    // Unlike in `runGitAction`, `expectedBranch` is passed on even if it is null or undefined.
    const outcome = await runHostOperation(conversationId, {
      name: 'git.switch_branch',
      payload: { branch, newBranch, baseBranch, expectedBranch },
      actionPrefix: 'git-switch-branch',
      fallback: 'Failed to switch branch on the host desktop.',
    });
    if ('error' in outcome) return createIpcFailure(outcome.error);
    const { success, context } = outcome.result;
    return { success: asBoolean(success) ?? true, context: asRecord(context) };
  },
};
