import type {
  GenerateCommitDraftRequest,
  GeneratePullRequestDraftRequest,
  GeneratePullRequestDraftResponse,
  ModelSelection,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import { isRecord } from '../../../base/common/is-record';
import { getErrorMessage } from '../../../base/common/message-of';
import { RuntimeFailure } from '../runtime-failure';
import { generateTextWithModel } from './ask-for-text';
import { chooseModel, type ModelAccess } from './choose-model';
import { chooseReplacementModel } from './choose-model-for-collaborator';
import { parseModelSelection } from './model';

const TIMEOUT_MS = 45_000;

function summarizeChangedFiles(files: string[]): string {
  const [first, ...others] = files.map((file) => file.split('/').at(-1) ?? file);
  if (!first) return 'Update project';
  if (others.length === 0) return `Update ${first}`;
  return `Update ${first} and ${others.length} more ${others.length === 1 ? 'file' : 'files'}`;
}

function hasAnyAccount({ credentials }: ModelAccess): boolean {
  const { providerKeys, machineState } = credentials.current;
  return (
    Object.keys(providerKeys).length > 0 ||
    Object.values(machineState).some((state) => isRecord(state) && state.valid === true)
  );
}

/**
 * Returns the selected model or, if it isn't available, a replacement. Returns an error if there is no replacement
 * either, or null if no AI provider is connected.
 */
async function chooseAvailableModel(
  selection: NonNullable<ReturnType<typeof parseModelSelection>>,
  instructions: string,
  access: ModelAccess,
  signal: AbortSignal,
): Promise<Awaited<ReturnType<typeof chooseModel>> | null> {
  const modelOrError = await chooseModel(selection, access, signal);
  const isAvailable = !('code' in modelOrError);
  if (isAvailable) return modelOrError;
  if (!hasAnyAccount(access)) return null;
  const replacement = await chooseReplacementModel(selection, instructions, access, signal);
  return replacement ?? modelOrError;
}

/** Returns the text that the model has written, or null if no model is selected or available. */
async function ask(
  instructions: string,
  sourceText: string,
  requestedModel: ModelSelection | undefined,
  access: ModelAccess,
  failureCode: string,
): Promise<string | null> {
  const selection = parseModelSelection(
    requestedModel && { ...requestedModel, model_id: requestedModel.modelId },
  );
  if (!selection) return null;
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const throwUnavailable = (): never => {
    throw new RuntimeFailure('unavailable', failureCode, 'transient_retryable');
  };

  const chosen = await chooseAvailableModel(selection, instructions, access, signal).catch(
    throwUnavailable,
  );
  if (!chosen) return null;
  // `code` is the reason why neither the selected model nor a replacement can be used.
  if ('code' in chosen) throw new RuntimeFailure('failed_precondition', 'draft_model_unavailable');
  // The built-in rehearsal model isn't an AI and only understands a few fixed commands, so it can't write commit
  // messages or descriptions of pull requests.
  if (chosen.rehearsal) return null;

  const text = await generateTextWithModel(chosen.model, instructions, sourceText, signal).catch(
    throwUnavailable,
  );
  const textWithoutCodeBlock = text.replace(/^```\w*\n([\s\S]*?)\n?```$/, '$1').trim();
  return textWithoutCodeBlock || throwUnavailable();
}

/** Suggests a commit message. If no model is available to write it, the message only names the changed files. */
export async function draftCommitMessage(
  request: GenerateCommitDraftRequest,
  access: ModelAccess,
): Promise<string> {
  const drafted = await ask(
    'Write a git commit message for these changes. Write the subject in the imperative, with at most 72 characters. Add a short body only if needed. Reply with the message only.',
    [
      `Branch: ${request.branch ?? ''}`,
      `Conversation: ${request.conversationTitle ?? ''}`,
      `Files:\n${request.changedFiles.join('\n')}`,
      request.diff,
    ].join('\n\n'),
    request.modelSelection,
    access,
    'commit_draft_unavailable',
  );
  return drafted ?? summarizeChangedFiles(request.changedFiles);
}

/** Describes a pull request by its commits, as a fallback for when no model can write the text. */
function listCommits(commits: string[], changedFiles: string[]): GeneratePullRequestDraftResponse {
  const summary = summarizeChangedFiles(changedFiles);
  const items = commits.length > 0 ? commits : changedFiles;
  return {
    // Uses the message of the last commit instead of the chat's title, because a chat can create several pull requests.
    title: commits.at(-1) ?? summary,
    body: items.map((item) => `- ${item}`).join('\n') || summary,
  };
}

/**
 * Lets a model write the title and the description of a pull request. If that isn't possible, lists the commits
 * instead.
 */
export async function generatePullRequestText(
  request: GeneratePullRequestDraftRequest,
  access: ModelAccess,
): Promise<GeneratePullRequestDraftResponse> {
  const { commits, changedFiles, conversationTitle } = request;
  const draft = await ask(
    'Write a pull request for these changes. The first line is the title, with at most 72 characters and no markup. After an empty line, briefly describe in Markdown what changes and why. Reply with the title and description only.',
    [
      `${request.branch} into ${request.baseBranch}`,
      `Conversation: ${conversationTitle ?? ''}`,
      `The user's latest message: ${request.latestUserText ?? ''}`,
      `Commits:\n${commits.join('\n')}`,
      `Files:\n${changedFiles.join('\n')}`,
      request.diffstat,
      request.branchDiffSummary,
      request.workingTreeDiff,
    ].join('\n\n'),
    request.modelSelection,
    access,
    'pr_draft_unavailable',
  ).catch((error) => {
    console.warn(
      '[agent-runtime] No model could write a pull request, so its commits are listed instead:',
      getErrorMessage(error),
    );
    return null;
  });
  if (draft === null) return listCommits(commits, changedFiles);
  const [firstLine = '', ...otherLines] = draft.split('\n');
  const title = firstLine.replace(/^#+\s*/, '').trim();
  return { title, body: otherLines.join('\n').trim() || title };
}
