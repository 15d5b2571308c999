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
  type ToolCallView,
  type ToolCallContext,
} from '../tools/agent-tool';
import { type ChangedFiles, createDiffOfContents } from '../tools/changed-files';
import { runWithHiddenFiles, ToolRefusal } from '../tools/contained-path';
import { describeSpecialEffectOfFile } from '../tools/special-effect-files';
import { hasPrintedSecretFile, findSecretFileInCall } from '../tools/secret-file-in-call';
import { changesSharedStash, SHARED_STASH_REFUSAL } from '../tools/shared-stash';
import type { KnownSecrets } from './known-secrets';
import type { PermissionRequests } from './permission-requests';
import { isReadOnly } from './permission-rules';
import type { CompletedCall } from './repeated-steps';
import type { TurnCollaborator } from './turn-collaborator';
import type { DisplayedToolCall, TurnTimeline } from './turn-timeline';
import type { WorkingFolder } from './working-folder';

const EXCERPT = 2_000;
const LONGEST_PROGRESS = 120;
const MOST_SIDE_BY_SIDE = 10;

/** Why a question ended without an answer. */
const UNANSWERED: Readonly<Record<string, string>> = {
  left: 'Nothing was done: whoever asked for this has left the chat.',
};

/** What tool calls work with. */
export interface TurnContext {
  conversationId: string;
  /** Where the user is asked, and sees what goes on. */
  chatId: string;
  /** What a delegated agent works on; empty for the agent of the chat. */
  delegatedTitle: string;
  /** Null for a chat without a folder on this computer. */
  place: WorkingFolder | null;
  tools: AgentTool[];
  model: AgentModel;
  permissions: PermissionRequests;
  timeline: TurnTimeline;
  changes: ChangedFiles;
  /** They are in no text of a step, which all members read. */
  secrets: KnownSecrets;
  /** For whom the turn works now; null for this desktop's user. */
  guest(): TurnCollaborator | null;
  gitSettingsFor: ToolCallContext['gitSettingsFor'];
  followMerge: ToolCallContext['followMerge'];
  signal: AbortSignal;
  onCall(call: DisplayedToolCall): void;
  onChange(): void;
  /** A file of the folder has changed; after a command perhaps, and if so then since it began. */
  onFolderChange(commandBegan?: number): void;
}

/** Long texts cut one by one, so that the rest stays readable JSON. */
function shortArguments(
  input: Record<string, unknown>,
  hide = (text: string) => text,
): Record<string, unknown> {
  const short = (text: string) => (text.length > 1_000 ? `${text.slice(0, 1_000)}…` : text);
  return JSON.parse(
    JSON.stringify(input, (_, value) => (typeof value === 'string' ? short(hide(value)) : value)),
  );
}

function resultOf(call: RequestedToolCall, answer: ToolAnswer): ToolResultPart {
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

export function updateDisplayedToolCall(shown: DisplayedToolCall, view: ToolCallView, { hide }: KnownSecrets): void {
  shown.display_verb = view.verb;
  shown.display_target = shortenMiddle(hide(view.target), 300);
  shown.activity_label = `${view.verb} ${shown.display_target}`.trim();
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

/** Runs the operation with no more of the host's than a guest may have. */
export async function runWithCollaboratorAccess<Result>(
  { guest, place }: Pick<TurnContext, 'guest' | 'place'>,
  operation: () => Promise<Result>,
): Promise<Result> {
  if (!guest()) return await operation();
  const hides = (await place?.getHidingRule()) ?? (() => true);
  return await withoutGitHooks(() => runWithHiddenFiles(hides, operation));
}

/**
 * A file that does more than lie there is asked about each time, as a command is, and so are those that
 * are the host's alone, and that a guest's agent would show to others.
 */
async function weigh(
  view: ToolCallView,
  place: WorkingFolder | null,
  isForGuest: boolean,
): Promise<ToolCallView & { reason: string }> {
  const hides = view.showsFolder && isForGuest && (await place?.getHidingRule());
  const hidden = hides && place ? await listHiddenFilesInCommit(place.folder, 'all', hides) : [];
  if (hidden.length > 0) {
    const verb = `${view.verb} ${view.target}, with files of your own`;
    const reason = 'Whoever gets this work can then read these files.';
    return { ...view, verb, target: hidden.join('\n'), reason, subject: '' };
  }
  const reason = view.file && place ? await describeSpecialEffectOfFile(place.folder, view.file, isForGuest) : '';
  if (reason) return { ...view, reason, reach: 'anywhere', subject: '' };
  return { ...view, reason: view.about ?? '' };
}

async function runWithPermission(
  around: TurnContext,
  tool: AgentTool,
  call: RequestedToolCall,
  seen: ToolCallView,
  shown: DisplayedToolCall,
  news: string[],
): Promise<ToolAnswer> {
  const { conversationId, chatId, place, signal, gitSettingsFor, followMerge, timeline, changes } =
    around;
  const { hide } = around.secrets;
  const guest = around.guest();
  if (seen.command && place && (await changesSharedStash(seen.command, place.folder))) {
    return SHARED_STASH_REFUSAL;
  }
  const progress = (text: string) => {
    shown.status_text = hide(text).slice(0, LONGEST_PROGRESS);
    around.onChange();
  };
  const announce = (summary: string) => {
    shown.summary = hide(summary);
    around.onCall(shown);
  };
  news.push(place?.followOtherAgents() ?? '');
  if (guest && place && (tool.worksInFolder ?? !isReadOnly(seen.reach))) {
    news.push(await place.prepareForGuest(guest, signal, progress));
  }
  let site: string | undefined;
  const thisUse = (): ToolCallContext => {
    const folder = place?.folder ?? '';
    const { seesFiles } = around.model;
    const project = place?.project ?? '';
    const isForGuest = guest !== null;
    const whereAndHow = { conversationId, chatId, callId: call.id, folder, project, seesFiles };
    // The last line that a command has printed.
    const tellProgress = findSecretFileInCall(call.input) ? () => {} : progress;
    const tell = { timeline, changes, progress: tellProgress, announce };
    return { ...whereAndHow, isForGuest, site, signal, gitSettingsFor, followMerge, ...tell };
  };
  const findChange = async () => {
    const plan = await runWithCollaboratorAccess(around, async () => tool.plan?.(call.input, thisUse()));
    return createDiffOfContents(plan?.path ?? '', plan?.before ?? null, plan?.after ?? null);
  };

  const findDetails = async () =>
    (await tool.askFor?.(call.input, thisUse())) ?? { details: [], view: {} };

  const view = await weigh(seen, place, guest !== null);
  const waiting = setTimeout(() => progress(guest ? AWAITS_HOST : AWAITS_PERMISSION), 50);
  const answer = await around.permissions
    .ask(
      {
        conversationId: chatId,
        projectPath: place?.project ?? '',
        toolName: tool.name,
        toolInput: shortArguments(call.input),
        description: view.verb,
        target: view.target,
        command: view.command ?? '',
        reach: view.reach,
        subject: view.subject,
        reason: view.reason,
        guest,
        delegatedTitle: around.delegatedTitle,
        ...(tool.plan && { findChange }),
        ...(tool.askFor && { findDetails }),
      },
      signal,
    )
    .finally(() => clearTimeout(waiting));
  if (shown.status_text) {
    delete shown.status_text;
    around.onChange();
  }
  if (!answer.allowed) {
    shown.status = 'canceled';
    const text = UNANSWERED[answer.reason] ?? `The ${guest ? 'host' : 'user'} did not allow this.`;
    return { text, summary: 'not allowed', failed: true };
  }
  ({ site } = answer);
  // Others may have written something while the host thought about it.
  if (view.showsFolder && (await weigh(seen, place, guest !== null)).target !== view.target) {
    throw new ToolRefusal('The files have changed since the host was asked. Try again.');
  }
  const isChange = tool.worksInFolder && !isReadOnly(view.reach);
  if (isChange && place) {
    news.push(await place.prepare(signal, progress, guest));
    // What comes now is the host's own, also where a guest has begun.
    if (!guest) await unmarkCollaboratorWorktree(place.folder);
  }
  // The user may have thought about it for long.
  else news.push(place?.followOtherAgents() ?? '');
  const began = Date.now();
  const done = await runWithCollaboratorAccess(around, () => tool.run(call.input, thisUse()));
  if (place && view.command) around.onFolderChange(began);
  else if (place && tool.plan) around.onFolderChange();
  return done;
}

async function runCall(
  around: TurnContext,
  call: RequestedToolCall,
  shown: DisplayedToolCall,
): Promise<ToolAnswer> {
  const tool = around.tools.find(({ name }) => name === call.name);
  const { secrets } = around;
  const secret = findSecretFileInCall(call.input);
  /** Of the folder: the agent has to know it also where the call itself fails. */
  const news: string[] = [];
  let answer: ToolAnswer;
  try {
    if (!tool) {
      throw new ToolRefusal(
        around.place
          ? `There is no tool ${call.name}. There are: ${around.tools.map(({ name }) => name).join(', ')}.`
          : 'This chat has no project folder on this computer, so there are no file tools and no shell. If the folder was moved or renamed, choose “Link existing folder” in the project’s menu.',
      );
    }
    if (call.unreadable) {
      throw new ToolRefusal(
        'Nothing was done: the arguments of this call are no JSON, or they were cut off. Write less at once.',
      );
    }
    const view = tool.view(call.input);
    const verb = view.command ? 'Use' : view.verb;
    updateDisplayedToolCall(shown, secret ? { ...view, verb, target: secret } : view, secrets);
    around.onCall(shown);
    answer = await runWithPermission(around, tool, call, view, shown, news);
  } catch (error) {
    around.signal.throwIfAborted();
    if (error instanceof ToolRefusal) answer = { text: error.message, failed: true };
    else answer = { text: `The tool failed: ${(error as Error).message}`, failed: true };
  }
  answer = { ...answer, text: [answer.text, ...news].filter(Boolean).join('\n\n') };
  // Also after one that only tells what a server or a task has printed: that may have new ones by now.
  await secrets.read();
  delete shown.status_text;
  if (shown.status === 'running') shown.status = answer.failed ? 'failed' : 'completed';
  if (answer.summary) shown.summary = secrets.hide(answer.summary);
  // All members read the transcript.
  const isShown = !secret && !answer.holdsSecrets && !hasPrintedSecretFile(call.input, answer.text);
  if (isShown && answer.failed) {
    shown.raw_error_excerpt = shortenMiddle(secrets.hide(answer.reason ?? answer.text), EXCERPT);
  } else if (isShown) shown.raw_result_excerpt = shortenMiddle(secrets.hide(answer.text), EXCERPT);
  around.onCall(shown);
  return answer;
}

/** Calls that only read run together; any other has the project to itself. */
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
    if (joins && group.length < MOST_SIDE_BY_SIDE) group.push(call);
    else groups.push([call]);
  }
  return groups;
}

/** Runs the calls of one step, and tells each result as soon as it is there; then all in their order. */
export async function runToolCalls(
  around: TurnContext,
  calls: readonly RequestedToolCall[],
  onResult: (result: ToolResultPart) => Promise<void>,
): Promise<CompletedCall[]> {
  await around.secrets.ready();
  const { tool_calls: shownCalls } = around.timeline.beginCalls();
  const begun = new Map(shownCalls.map((shown) => [shown.tool_call_id, shown]));
  const made: CompletedCall[] = [];
  for (const group of groupParallelCalls(calls, around.tools)) {
    const results = await Promise.all(
      group.map(async (call) => {
        let shown = begun.get(call.id);
        if (!shown) {
          shown = createDisplayedToolCall(call.id, call.name);
          shownCalls.push(shown);
        }
        if (!findSecretFileInCall(call.input)) {
          const args = shortArguments(call.input, around.secrets.hide);
          shown.raw_arguments_text = JSON.stringify(args);
        }
        const answer = await runCall(around, call, shown);
        const result = resultOf(call, answer);
        await onResult(result);
        const { name, input } = call;
        return { name, input, output: result.output, isWaiting: answer.isWaiting ?? false };
      }),
    );
    made.push(...results);
  }
  return made;
}
