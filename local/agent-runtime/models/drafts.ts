import type {
  GenerateCommitDraftRequest,
  GeneratePullRequestDraftRequest,
  GeneratePullRequestDraftResponse,
  ModelSelection,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import { isRecord } from '../../../base/common/is-record';
import { messageOf } from '../../../base/common/message-of';
import { RuntimeFailure } from '../runtime-failure';
import { generateTextWithModel } from './ask-for-text';
import { chooseModel, type ModelAccess } from './choose-model';
import { chooseReplacementModel } from './choose-model-for-collaborator';
import { readModelSelection } from './model';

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

/** Returns the text that the model has written, or null if no model is selected or available. */
async function ask(
  instructions: string,
  material: string,
  named: ModelSelection | undefined,
  access: ModelAccess,
  failureCode: string,
): Promise<string | null> {
  const selection = readModelSelection(named && { ...named, model_id: named.modelId });
  if (!selection) return null;
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const unavailable = () => new RuntimeFailure('unavailable', failureCode, 'transient_retryable');
  const choose = async () => {
    const selected = await chooseModel(selection, access, signal);
    if (!('code' in selected)) return selected;
    if (!hasAnyAccount(access)) return null;
    return (await chooseReplacementModel(selection, instructions, access, signal)) ?? selected;
  };
  const chosen = await choose().catch(() => {
    throw unavailable();
  });
  if (!chosen) return null;
  if ('code' in chosen) throw new RuntimeFailure('failed_precondition', 'draft_model_unavailable');
  if (chosen.rehearsal) return null;
  const text = await generateTextWithModel(chosen.model, instructions, material, signal).catch(
    () => {
      throw unavailable();
    },
  );
  const clean = text.replace(/^```\w*\n([\s\S]*?)\n?```$/, '$1').trim();
  if (!clean) throw unavailable();
  return clean;
}

export async function draftCommitMessage(
  request: GenerateCommitDraftRequest,
  access: ModelAccess,
): Promise<string> {
  const drafted = await ask(
    'Write a git commit message for these changes: a subject in the imperative with at most 72 characters, and a short body only if the subject is not enough. Reply with the message only.',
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

export async function draftPullRequest(
  request: GeneratePullRequestDraftRequest,
  access: ModelAccess,
): Promise<GeneratePullRequestDraftResponse> {
  const { commits, changedFiles, conversationTitle } = request;
  // If the model can't write the text, it is made from the branch's commits instead.
  const drafted = await ask(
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
      messageOf(error),
    );
    return null;
  });
  if (drafted === null) {
    const listed = commits.length > 0 ? commits : changedFiles;
    return {
      // The chat's title isn't used, because a chat can create several pull requests.
      title: commits.at(-1) ?? summarizeChangedFiles(changedFiles),
      body: listed.map((line) => `- ${line}`).join('\n') || summarizeChangedFiles(changedFiles),
    };
  }
  const [title = '', ...body] = drafted.split('\n');
  const cleanTitle = title.replace(/^#+\s*/, '').trim();
  return { title: cleanTitle, body: body.join('\n').trim() || cleanTitle };
}
