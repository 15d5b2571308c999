/*
 * Decides where a pull request's title and description come from. Text that the user has written
 * wins and needs no look at the changes. Otherwise the branch's changes are read, and they lead
 * either to a generated draft or, if there are none, to the text of the open pull request.
 */
import type { ModelSelection } from '../../../../shared/model-selection';
import type { PublicationBranchChanges } from '../publishing/publication-drafts';
import { NOTHING_TO_PROPOSE } from '../publishing/publish-pr';
import { draftPublicationPr, type PullRequestText } from '../publishing/pull-request-text';
import type { PullRequestToCreate } from '../workspace/observation/pull-requests';

interface PullRequestDraftRequest extends PublicationBranchChanges {
  branch: string;
  base_branch: string;
  working_tree_diff: string;
  latest_user_text: string | null;
  conversation_title: string | null;
  model_selection: ModelSelection | null;
  /** The conversation whose owner pays for the model. */
  funding_conversation_id: string | null;
}

export type GeneratePullRequestDraft = (
  request: PullRequestDraftRequest,
) => Promise<PullRequestText>;

/**
 * The shared text is the start of the sentence, which continues with, for example, "to create a PR
 * from feature against main."
 */
export const createNoChangesError = ({ branch, baseBranch }: PullRequestToCreate) =>
  new Error(`${NOTHING_TO_PROPOSE} to create a PR from ${branch} against ${baseBranch}.`);

/**
 * Returns the title and description that the user has written, or otherwise a generated draft. If the branch has no
 * changes, returns the text of its open pull request.
 */
export async function draftPrText(
  request: PullRequestToCreate,
  readChanges: () => Promise<PublicationBranchChanges>,
  readOpenPullRequestText: () => Promise<PullRequestText | null>,
  generate: GeneratePullRequestDraft,
): Promise<PullRequestText> {
  const title = request.title?.trim();
  const body = request.body?.trim();
  // Needs both a title and a description after trimming, so a description of only spaces doesn't
  // count. Text marked as generated is drafted again.
  const isUsersText = title && body && request.generatedText !== true;
  if (isUsersText) return { title, body };

  const { commits, changed_files, diffstat, branch_diff_summary } = await readChanges();
  // Only the summary of the branch's diff counts. Commits alone aren't enough if it is blank.
  const hasChanges = branch_diff_summary.trim() !== '';
  if (!hasChanges) {
    const currentText = await readOpenPullRequestText();
    // Without changes and without an open pull request, there is nothing to describe.
    if (!currentText) throw createNoChangesError(request);
    return currentText;
  }
  const draftRequest: PullRequestDraftRequest = {
    branch: request.branch,
    base_branch: request.baseBranch,
    commits,
    changed_files,
    diffstat,
    branch_diff_summary,
    working_tree_diff: '',
    latest_user_text: request.latestUserText,
    conversation_title: request.conversationTitle,
    model_selection: request.model_selection,
    funding_conversation_id: request.conversationId,
  };
  return draftPublicationPr(draftRequest, generate, request);
}
