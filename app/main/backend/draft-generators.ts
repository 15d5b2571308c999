import type { GeneratePullRequestDraft } from '../../features/project-source/main/pull-requests/pull-request-drafts';
import type { GenerateCommitDraft } from '../../features/project-source/main/workspace/actions/suggest-commit-message';
import type { ModelSelection } from '../../shared/model-selection';
import type { Backend } from './backend';
import { getReadyDraftSidecar } from './ready-sidecar-client';

const convertModelSelection = (selection: ModelSelection | null) =>
  selection
    ? {
        provider: selection.provider,
        modelId: selection.model_id,
        effort: selection.effort ?? undefined,
      }
    : undefined;

/**
 * Creates a function that generates commit messages with the agent runtime's model. It waits for the runtime to
 * start.
 */
export const createCommitDraftGenerator =
  (getBackend: () => Backend | null): GenerateCommitDraft =>
  async ({ branch, conversation_title, model_selection, changed_files, diff, ...more }) => {
    const client = await getReadyDraftSidecar(getBackend());
    return client.generateCommitDraft({
      branch: branch ?? undefined,
      conversationTitle: conversation_title ?? undefined,
      modelSelection: convertModelSelection(model_selection),
      changedFiles: changed_files,
      diff,
      fundingConversationId: more.funding_conversation_id,
    });
  };

/**
 * Creates a function that generates the titles and descriptions of pull requests with the agent runtime's
 * model. It waits for the runtime to start.
 */
export const createPullRequestDraftGenerator =
  (getBackend: () => Backend | null): GeneratePullRequestDraft =>
  async (request) => {
    const client = await getReadyDraftSidecar(getBackend());
    return client.generatePullRequestDraft({
      branch: request.branch,
      baseBranch: request.base_branch,
      commits: request.commits,
      changedFiles: request.changed_files,
      diffstat: request.diffstat,
      branchDiffSummary: request.branch_diff_summary,
      workingTreeDiff: request.working_tree_diff,
      latestUserText: request.latest_user_text ?? undefined,
      conversationTitle: request.conversation_title ?? undefined,
      modelSelection: convertModelSelection(request.model_selection),
      fundingConversationId: request.funding_conversation_id ?? undefined,
    });
  };
