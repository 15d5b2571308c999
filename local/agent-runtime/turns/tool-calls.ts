import type { ToolResultPart } from 'ai';
import { AWAITS_HOST, AWAITS_PERMISSION } from '../../../base/common/permission-status';
import {
  listHiddenFilesInCommit,
  unmarkCollaboratorWorktree,
  withoutGitHooks,
} from '../../../base/node/git';
import type { AgentModel, RequestedToolCall } from '../models/model';
import {
  type AgentTool,
  shortenMiddle,
  type ToolAnswer,
  type ToolCallContext,
  type ToolCallView,
} from '../tools/agent-tool';
import { type ChangedFiles, createDiffOfContents } from '../tools/changed-files';
import { runWithHiddenFiles, ToolRefusal } from '../tools/contained-path';
import { findSecretFileInCall, hasPrintedSecretFile } from '../tools/secret-file-in-call';
import { changesSharedStash, SHARED_STASH_REFUSAL } from '../tools/shared-stash';
import { describeSpecialEffectOfFile } from '../tools/special-effect-files';
import type { KnownSecrets } from './known-secrets';
import type { PermissionRequests } from './permission-requests';
import { isReadOnly } from './permission-rules';
import type { CompletedCall } from './repeated-steps';
import type { TurnCollaborator } from './turn-collaborator';
import type { DisplayedToolCall, TurnTimeline } from './turn-timeline';
import type { WorkingFolder } from './working-folder';

const EXCERPT = 2_000;
const LONGEST_PROGRESS = 120;
const MAX_PARALLEL_CALLS = 10;

/** What the agent is told if a permission request ended without the user's answer, by the reason. */
const UNANSWERED: Readonly<Record<string, string>> = {
  left: 'Nothing was done, because the collaborator who asked for this has left the chat.',
};

/** The context in which a turn's tool calls run. */
export interface TurnContext {
  conversationId: string;
  /** The ID of the chat that shows the progress and the permission requests. */
  chatId: string;
  /** The title of a subagent's work, or an empty string for the chat's own agent. */
  delegatedTitle: string;
  /** The folder in which the agent works, or null if the chat has no folder on this computer. */
  place: WorkingFolder | null;
  tools: AgentTool[];
  model: AgentModel;
  permissions: PermissionRequests;
  timeline: TurnTimeline;
  changes: ChangedFiles;
  /** The secrets that are removed from all displayed texts, because all members of the chat can read these. */
  secrets: KnownSecrets;
  /** Returns the collaborator for whom the turn is working, or null for this desktop's user. */
  guest(): TurnCollaborator | null;
  gitSettingsFor: ToolCallContext['gitSettingsFor'];
  followMerge: ToolCallContext['followMerge'];
  signal: AbortSignal;
  onCall(call: DisplayedToolCall): void;
  onChange(): void;
  /**
   * Called after a file in the folder has changed, or may have changed. After a command, `commandBegan` is its start
   * time.
   */
  onFolderChange(commandBegan?: number): void;
}

/** Shortens each long text in the arguments separately, so that the result remains valid JSON. */
function shortenArguments(
  input: Record<string, unknown>,
  hide = (text: string) => text,
): Record<string, unknown> {
  const short = (text: string) => (text.length > 1_000 ? `${text.slice(0, 1_000)}…` : text);
  return JSON.parse(
    JSON.stringify(input, (_, value) => (typeof value === 'string' ? short(hide(value)) : value)),
  );
}

function createResultPart(call: RequestedToolCall, answer: ToolAnswer): ToolResultPart {
  const { text, failed, files = [] } = answer;
  const output: ToolResultPart['output'] =
    files.length > 0
      ? {
          type: 'content',
          value: [
            { type: 'text', text },
            ...files.map((file) => ({
              type: file.mediaType.startsWith('image/')
                ? ('image-data' as const)
                : ('file-data' as const),
              ...file,
            })),
          ],
        }
      : { type: failed ? 'error-text' : 'text', value: text };
  return { type: 'tool-result', toolCallId: call.id, toolName: call.name, output };
}

export function updateDisplayedToolCall(
  displayedCall: DisplayedToolCall,
  view: ToolCallView,
  { hide }: KnownSecrets,
): void {
  displayedCall.display_verb = view.verb;
  displayedCall.display_target = shortenMiddle(hide(view.target), 300);
  displayedCall.activity_label = `${view.verb} ${displayedCall.display_target}`.trim();
}

export function createDisplayedToolCall(id: string, name: string): DisplayedToolCall {
  return {
    tool_call_id: id,
    tool_name: name,
    status: 'running',
    display_verb: 'Use',
    display_target: name,
  };
}

/**
 * Runs an operation. If it is for a collaborator, the host's private files are hidden from it, and git runs no hooks.
 */
export async function runWithCollaboratorAccess<Result>(
  { guest, place }: Pick<TurnContext, 'guest' | 'place'>,
  operation: () => Promise<Result>,
): Promise<Result> {
  if (!guest()) return await operation();
  const hides = (await place?.getHidingRule()) ?? (() => true);
  return await withoutGitHooks(() => runWithHiddenFiles(hides, operation));
}

/**
 * Adds a reason to the permission request if not even a permanent permission is enough. This is the case if others
 * could read the host's private files, or if the changed file has special effects, such as a git hook.
 */
async function addReasonForQuestion(
  view: ToolCallView,
  place: WorkingFolder | null,
  isForGuest: boolean,
): Promise<ToolCallView & { reason: string }> {
  const hides = view.showsFolder && isForGuest && (await place?.getHidingRule());
  const hidden = hides && place ? await listHiddenFilesInCommit(place.folder, 'all', hides) : [];
  if (hidden.length > 0) {
    const verb = `${view.verb} ${view.target}, with files of your own`;
    const reason = 'Everyone with access to this work can then read these files.';
    return { ...view, verb, target: hidden.join('\n'), reason, subject: '' };
  }
  const reason =
    view.file && place
      ? await describeSpecialEffectOfFile(place.folder, view.file, isForGuest)
      : '';
  if (reason) return { ...view, reason, reach: 'anywhere', subject: '' };
  return { ...view, reason: view.about ?? '' };
}

async function runWithPermission(
  context: TurnContext,
  tool: AgentTool,
  call: RequestedToolCall,
  plainView: ToolCallView,
  shown: DisplayedToolCall,
  news: string[],
): Promise<ToolAnswer> {
  const { conversationId, chatId, place, signal, gitSettingsFor, followMerge, timeline, changes } =
    context;
  const { hide } = context.secrets;
  const guest = context.guest();
  if (plainView.command && place && (await changesSharedStash(plainView.command, place.folder))) {
    return SHARED_STASH_REFUSAL;
  }
  const progress = (text: string) => {
    shown.status_text = hide(text).slice(0, LONGEST_PROGRESS);
    context.onChange();
  };
  const announce = (summary: string) => {
    shown.summary = hide(summary);
    context.onCall(shown);
  };
  news.push(place?.followOtherAgents() ?? '');
  if (guest && place && (tool.worksInFolder ?? !isReadOnly(plainView.reach))) {
    news.push(await place.prepareForGuest(guest, signal, progress));
  }
  let site: string | undefined;
  const thisUse = (): ToolCallContext => {
    const folder = place?.folder ?? '';
    const { seesFiles } = context.model;
    const project = place?.project ?? '';
    const isForGuest = guest !== null;
    const whereAndHow = { conversationId, chatId, callId: call.id, folder, project, seesFiles };
    // A command's progress is the last line of its output. It isn't displayed if the command reads a secret file.
    const tellProgress = findSecretFileInCall(call.input) ? () => {} : progress;
    const tell = { timeline, changes, progress: tellProgress, announce };
    return { ...whereAndHow, isForGuest, site, signal, gitSettingsFor, followMerge, ...tell };
  };
  const findChange = async () => {
    const plan = await runWithCollaboratorAccess(context, async () =>
      tool.plan?.(call.input, thisUse()),
    );
    return createDiffOfContents(plan?.path ?? '', plan?.before ?? null, plan?.after ?? null);
  };

  const findDetails = async () =>
    (await tool.askFor?.(call.input, thisUse())) ?? { details: [], view: {} };

  const view = await addReasonForQuestion(plainView, place, guest !== null);
  const waiting = setTimeout(() => progress(guest ? AWAITS_HOST : AWAITS_PERMISSION), 50);
  const answer = await context.permissions
    .ask(
      {
        conversationId: chatId,
        projectPath: place?.project ?? '',
        toolName: tool.name,
        toolInput: shortenArguments(call.input),
        description: view.verb,
        target: view.target,
        command: view.command ?? '',
        reach: view.reach,
        subject: view.subject,
        reason: view.reason,
        guest,
        delegatedTitle: context.delegatedTitle,
        ...(tool.plan && { findChange }),
        ...(tool.askFor && { findDetails }),
      },
      signal,
    )
    .finally(() => clearTimeout(waiting));
  if (shown.status_text) {
    delete shown.status_text;
    context.onChange();
  }
  if (!answer.allowed) {
    shown.status = 'canceled';
    const text = UNANSWERED[answer.reason] ?? `The ${guest ? 'host' : 'user'} did not allow this.`;
    return { text, summary: 'not allowed', failed: true };
  }
  ({ site } = answer);
  // Other agents may have changed files while the host was deciding whether to share them.
  if (
    view.showsFolder &&
    (await addReasonForQuestion(plainView, place, guest !== null)).target !== view.target
  ) {
    throw new ToolRefusal('The files changed while the host was deciding. Try again.');
  }
  const isChange = tool.worksInFolder && !isReadOnly(view.reach);
  if (isChange && place) {
    news.push(await place.prepare(signal, progress, guest));
    // A worktree that was created for a collaborator contains the host's own changes from now on.
    if (!guest) await unmarkCollaboratorWorktree(place.folder);
  }
  // While the user was deciding, another agent may have moved the chat to a new folder.
  else news.push(place?.followOtherAgents() ?? '');
  const began = Date.now();
  const result = await runWithCollaboratorAccess(context, () => tool.run(call.input, thisUse()));
  if (place && view.command) context.onFolderChange(began);
  else if (place && tool.plan) context.onFolderChange();
  return result;
}

async function runCall(
  context: TurnContext,
  call: RequestedToolCall,
  shown: DisplayedToolCall,
): Promise<ToolAnswer> {
  const tool = context.tools.find(({ name }) => name === call.name);
  const { secrets } = context;
  const secret = findSecretFileInCall(call.input);
  /** Messages about a new folder. The agent must get them even if the call fails. */
  const news: string[] = [];
  let answer: ToolAnswer;
  try {
    if (!tool) {
      throw new ToolRefusal(
        context.place
          ? `There is no tool ${call.name}. The available tools are: ${context.tools.map(({ name }) => name).join(', ')}.`
          : 'This chat has no project folder on this computer, so there are no file tools and no shell. If the folder was moved or renamed, choose “Link existing folder” in the project’s menu.',
      );
    }
    if (call.unreadable) {
      throw new ToolRefusal(
        'Nothing was done: the arguments of this call are not valid JSON, or were cut off. Write less in one call.',
      );
    }
    const view = tool.view(call.input);
    const verb = view.command ? 'Use' : view.verb;
    updateDisplayedToolCall(shown, secret ? { ...view, verb, target: secret } : view, secrets);
    context.onCall(shown);
    answer = await runWithPermission(context, tool, call, view, shown, news);
  } catch (error) {
    context.signal.throwIfAborted();
    if (error instanceof ToolRefusal) answer = { text: error.message, failed: true };
    else answer = { text: `The tool failed: ${(error as Error).message}`, failed: true };
  }
  answer = { ...answer, text: [answer.text, ...news].filter(Boolean).join('\n\n') };
  // Reads the secret files after every call, because even the output of a server or background task may contain new
  // secrets.
  await secrets.read();
  delete shown.status_text;
  if (shown.status === 'running') shown.status = answer.failed ? 'failed' : 'completed';
  if (answer.summary) shown.summary = secrets.hide(answer.summary);
  // All members of the chat can read the transcript, so it contains no secrets.
  const isShown = !secret && !answer.holdsSecrets && !hasPrintedSecretFile(call.input, answer.text);
  if (isShown && answer.failed) {
    shown.raw_error_excerpt = shortenMiddle(secrets.hide(answer.reason ?? answer.text), EXCERPT);
  } else if (isShown) shown.raw_result_excerpt = shortenMiddle(secrets.hide(answer.text), EXCERPT);
  context.onCall(shown);
  return answer;
}

/** Groups the calls of a step. Calls that only read run in parallel, and every other call runs alone. */
export function groupParallelCalls<Call extends { name: string }>(
  calls: readonly Call[],
  tools: readonly Pick<AgentTool, 'name' | 'onlyReads'>[],
): Call[][] {
  const onlyReads = (call: Call) =>
    tools.find(({ name }) => name === call.name)?.onlyReads === true;
  const groups: Call[][] = [];
  for (const call of calls) {
    const group = groups.at(-1);
    const [first] = group ?? [];
    const joins = group && first && onlyReads(first) && onlyReads(call);
    if (joins && group.length < MAX_PARALLEL_CALLS) group.push(call);
    else groups.push([call]);
  }
  return groups;
}

/**
 * Runs the calls of one step. Passes on each result as soon as it is available, and returns all calls in their order.
 */
export async function runToolCalls(
  context: TurnContext,
  calls: readonly RequestedToolCall[],
  onResult: (result: ToolResultPart) => Promise<void>,
): Promise<CompletedCall[]> {
  await context.secrets.ready();
  const { tool_calls: shownCalls } = context.timeline.beginCalls();
  const displayedCalls = new Map(shownCalls.map((shown) => [shown.tool_call_id, shown]));
  const completedCalls: CompletedCall[] = [];
  for (const group of groupParallelCalls(calls, context.tools)) {
    const results = await Promise.all(
      group.map(async (call) => {
        let shown = displayedCalls.get(call.id);
        if (!shown) {
          shown = createDisplayedToolCall(call.id, call.name);
          shownCalls.push(shown);
        }
        if (!findSecretFileInCall(call.input)) {
          const args = shortenArguments(call.input, context.secrets.hide);
          shown.raw_arguments_text = JSON.stringify(args);
        }
        const answer = await runCall(context, call, shown);
        const result = createResultPart(call, answer);
        await onResult(result);
        const { name, input } = call;
        return { name, input, output: result.output, isWaiting: answer.isWaiting ?? false };
      }),
    );
    completedCalls.push(...results);
  }
  return completedCalls;
}
