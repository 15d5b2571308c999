import type { ToolResultPart } from 'ai';
import { AWAITS_HOST, AWAITS_PERMISSION } from '../../../base/common/permission-status';
import {
  listHiddenFilesInNextCommit,
  runWithoutGitHooks,
  unmarkCollaboratorWorktree,
} from '../../../base/node/git';
import type { AgentModel, RequestedToolCall } from '../models/model';
import {
  type AgentTool,
  type ToolAnswer,
  type ToolCallContext,
  type ToolCallView,
  truncateMiddle,
} from '../tools/agent-tool';
import { type ChangedFiles, createDiffFromBuffers } from '../tools/changed-files';
import { runWithoutAccessToHiddenFiles, ToolRefusal } from '../tools/contained-path';
import { findSecretFileInToolCall, mayOutputContainSecretFile } from '../tools/secret-file-in-call';
import { modifiesSharedStash, SHARED_STASH_REFUSAL } from '../tools/shared-stash';
import { getWarningAboutFileChange } from '../tools/special-effect-files';
import type { KnownSecrets } from './known-secrets';
import type { PermissionAnswer, PermissionRequests } from './permission-requests';
import { isReadOnlyAccessLevel } from './permission-rules';
import type { CompletedCall } from './repeated-steps';
import type { PromptAuthor } from './turn-collaborator';
import type { DisplayedToolCall, TurnTimeline } from './turn-timeline';
import type { WorkingFolder } from './working-folder';

const EXCERPT = 2_000;
const LONGEST_PROGRESS = 120;
const MAX_PARALLEL_CALLS = 10;

/**
 * The messages that the agent gets if a permission request ends without the user's decision. The keys are the reasons.
 */
const UNANSWERED: Readonly<Record<string, string>> = {
  left: 'Nothing was done, because the collaborator who asked for this has left the chat.',
};

/** The context in which a turn's tool calls run. */
export interface TurnContext {
  conversationId: string;
  /**
   * The ID of the chat that shows the turn's progress and permission requests. For a subagent, this is the chat that
   * has started the subagent.
   */
  chatId: string;
  /** The title of a subagent's work, or an empty string for the chat's own agent. */
  delegatedTitle: string;
  /** The folder in which the agent works, or null if the chat has no folder on this computer. */
  workingFolder: WorkingFolder | null;
  tools: AgentTool[];
  model: AgentModel;
  permissions: PermissionRequests;
  timeline: TurnTimeline;
  changes: ChangedFiles;
  /** The secrets that are removed from all displayed texts, because all members of the chat can read these. */
  secrets: KnownSecrets;
  /** Returns the last collaborator who started or steered the turn, or null if only this desktop's user did. */
  guest(): PromptAuthor | null;
  gitSettingsFor: ToolCallContext['gitSettingsFor'];
  followMerge: ToolCallContext['followMerge'];
  signal: AbortSignal;
  onCall(call: DisplayedToolCall): void;
  onChange(): void;
  onFolderChange(commandStartedAt?: number): void;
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
  let output: ToolResultPart['output'] = { type: failed ? 'error-text' : 'text', value: text };
  if (files.length > 0) {
    const fileParts = files.map((file) => {
      const isPicture = file.mediaType.startsWith('image/');
      return { type: isPicture ? ('image-data' as const) : ('file-data' as const), ...file };
    });
    output = { type: 'content', value: [{ type: 'text', text }, ...fileParts] };
  }
  return { type: 'tool-result', toolCallId: call.id, toolName: call.name, output };
}

export function updateDisplayedToolCall(
  displayedCall: DisplayedToolCall,
  view: ToolCallView,
  { hide }: KnownSecrets,
): void {
  displayedCall.display_verb = view.verb;
  displayedCall.display_target = truncateMiddle(hide(view.target), 300);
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
 * Runs an operation. If the operation is for a collaborator, the host's private files are hidden from it, and git runs
 * no hooks.
 */
export async function runWithRestrictionsForCollaborator<Result>(
  { guest, workingFolder }: Pick<TurnContext, 'guest' | 'workingFolder'>,
  operation: () => Promise<Result>,
): Promise<Result> {
  if (!guest()) return await operation();
  const hides = (await workingFolder?.getHidingRule()) ?? (() => true);
  return await runWithoutGitHooks(() => runWithoutAccessToHiddenFiles(hides, operation));
}

/**
 * Returns the content of a permission request. For a risky call, such as a change to a git hook, the request contains a
 * warning, and the user can allow only this one call.
 */
async function createPermissionRequestView(
  view: ToolCallView,
  workingFolder: WorkingFolder | null,
  isForGuest: boolean,
): Promise<ToolCallView & { reason: string }> {
  // After a call with `showsFolder`, such as a push, others can read all changes in the folder. So a collaborator's
  // call needs an additional check.
  if (workingFolder && isForGuest && view.showsFolder) {
    const hidingRule = await workingFolder.getHidingRule();
    const privateFiles = await listHiddenFilesInNextCommit(workingFolder.folder, 'all', hidingRule);
    if (privateFiles.length > 0) {
      const action = `${view.verb} ${view.target}`;
      return {
        ...view,
        verb: `${action}, including your private files`,
        target: privateFiles.join('\n'),
        reason:
          'If you allow this, everyone who can see this chat’s changes can read your private files.',
        // An empty subject means that the permission can't be reused: the user can allow only this call.
        subject: '',
      };
    }
  }
  if (workingFolder && view.file) {
    const effect = await getWarningAboutFileChange(workingFolder.folder, view.file, isForGuest);
    // `anywhere` means that the call can have effects outside the project.
    if (effect) return { ...view, reason: effect, reach: 'anywhere', subject: '' };
  }
  return { ...view, reason: view.about ?? '' };
}

/** Creates the functions with which a tool shows its progress in the transcript. */
function createProgressReporter(context: TurnContext, displayedCall: DisplayedToolCall) {
  const { hide } = context.secrets;
  return {
    progress: (text: string) => {
      displayedCall.status_text = hide(text).slice(0, LONGEST_PROGRESS);
      context.onChange();
    },
    announce: (summary: string) => {
      displayedCall.summary = hide(summary);
      context.onCall(displayedCall);
    },
  };
}

/** Asks for permission if the call needs it. `createCallContext` returns the context in which the tool would run. */
async function askForPermission(
  context: TurnContext,
  tool: AgentTool,
  call: RequestedToolCall,
  view: ToolCallView & { reason: string },
  guest: PromptAuthor | null,
  createCallContext: () => ToolCallContext,
): Promise<PermissionAnswer> {
  // `findChange` and `findDetails` are called only if the user must be asked for permission. `findChange` returns the
  // planned change of a file.
  const findChange = async () => {
    const plan = await runWithRestrictionsForCollaborator(context, async () =>
      tool.plan?.(call.input, createCallContext()),
    );
    return createDiffFromBuffers(plan?.path ?? '', plan?.before ?? null, plan?.after ?? null);
  };
  const findDetails = async () =>
    (await tool.askFor?.(call.input, createCallContext())) ?? { details: [], view: {} };

  return await context.permissions.ask(
    {
      conversationId: context.chatId,
      projectPath: context.workingFolder?.project ?? '',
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
    context.signal,
  );
}

async function runWithPermission(
  context: TurnContext,
  tool: AgentTool,
  call: RequestedToolCall,
  plainView: ToolCallView,
  displayedCall: DisplayedToolCall,
  news: string[],
): Promise<ToolAnswer> {
  const { workingFolder, signal } = context;
  const guest = context.guest();
  const isForGuest = guest !== null;
  if (workingFolder && plainView.command) {
    const isRefused = await modifiesSharedStash(plainView.command, workingFolder.folder);
    if (isRefused) return SHARED_STASH_REFUSAL;
  }

  const { progress, announce } = createProgressReporter(context, displayedCall);
  news.push(workingFolder?.followOtherAgents() ?? '');
  const needsOwnFolder = tool.worksInFolder ?? !isReadOnlyAccessLevel(plainView.reach);
  if (guest && workingFolder && needsOwnFolder) {
    news.push(await workingFolder.prepareForGuest(guest, signal, progress));
  }

  // The chat's folder can change before the tool runs, so the context is created again each time.
  const createCallContext = (site?: string): ToolCallContext => ({
    conversationId: context.conversationId,
    chatId: context.chatId,
    callId: call.id,
    folder: workingFolder?.folder ?? '',
    project: workingFolder?.project ?? '',
    isForGuest,
    seesFiles: context.model.seesFiles,
    site,
    signal,
    timeline: context.timeline,
    changes: context.changes,
    // Progress messages contain the last line of a command's output, which could be a secret.
    progress: findSecretFileInToolCall(call.input) ? () => {} : progress,
    announce,
    gitSettingsFor: context.gitSettingsFor,
    followMerge: context.followMerge,
  });

  const view = await createPermissionRequestView(plainView, workingFolder, isForGuest);
  const waitingText = isForGuest ? AWAITS_HOST : AWAITS_PERMISSION;
  const waiting = setTimeout(() => progress(waitingText), 50);
  const answer = await askForPermission(
    context,
    tool,
    call,
    view,
    guest,
    createCallContext,
  ).finally(() => clearTimeout(waiting));
  if (displayedCall.status_text) {
    delete displayedCall.status_text;
    context.onChange();
  }
  if (!answer.allowed) {
    displayedCall.status = 'canceled';
    const text = UNANSWERED[answer.reason] ?? `The ${guest ? 'host' : 'user'} did not allow this.`;
    return { text, summary: 'not allowed', failed: true };
  }
  if (view.showsFolder) {
    // Determines again which private files the call would make visible to others, because other agents may have changed
    // files while the host was deciding.
    const currentView = await createPermissionRequestView(plainView, workingFolder, isForGuest);
    if (currentView.target !== view.target) {
      throw new ToolRefusal(
        'The files changed before the permission request was answered. Try again.',
      );
    }
  }

  const isChange = tool.worksInFolder && !isReadOnlyAccessLevel(view.reach);
  if (isChange && workingFolder) {
    news.push(await workingFolder.prepare(signal, progress, guest));
    // The host's tool calls may add private files to the worktree. So before such a call, collaborators lose their
    // unrestricted access to the worktree.
    if (!guest) await unmarkCollaboratorWorktree(workingFolder.folder);
  } else {
    news.push(workingFolder?.followOtherAgents() ?? '');
  }
  const startedAt = Date.now();
  const result = await runWithRestrictionsForCollaborator(context, () =>
    tool.run(call.input, createCallContext(answer.site)),
  );
  if (workingFolder && view.command) context.onFolderChange(startedAt);
  else if (workingFolder && tool.plan) context.onFolderChange();
  return result;
}

function describeMissingTool({ workingFolder, tools }: TurnContext, name: string): string {
  if (!workingFolder) {
    return 'This chat has no project folder on this computer, so there are no file tools and no shell. If the folder was moved or renamed, choose “Link existing folder” in the project’s menu.';
  }
  const names = tools.map((tool) => tool.name).join(', ');
  return `There is no tool ${name}. The available tools are: ${names}.`;
}

/** Runs a tool call, and shows it in the transcript. An error becomes the answer, so that the model can react to it. */
async function runCall(
  context: TurnContext,
  call: RequestedToolCall,
  displayedCall: DisplayedToolCall,
): Promise<ToolAnswer> {
  const { secrets } = context;
  const tool = context.tools.find(({ name }) => name === call.name);
  const secretFile = findSecretFileInToolCall(call.input);
  /**
   * Messages that tell the agent about a new folder for its chat. The agent must get them even if the tool call fails.
   */
  const news: string[] = [];
  let answer: ToolAnswer;
  try {
    if (!tool) throw new ToolRefusal(describeMissingTool(context, call.name));
    if (call.unreadable) {
      throw new ToolRefusal(
        'Nothing was done: the arguments of this call are not valid JSON, or were cut off. Write less in one call.',
      );
    }
    const view = tool.view(call.input);
    // If a call uses a secret file, its arguments may contain secrets too, so the transcript shows only the file's
    // name.
    const viewWithoutSecrets = secretFile
      ? { ...view, verb: view.command ? 'Use' : view.verb, target: secretFile }
      : view;
    updateDisplayedToolCall(displayedCall, viewWithoutSecrets, secrets);
    context.onCall(displayedCall);
    answer = await runWithPermission(context, tool, call, view, displayedCall, news);
  } catch (error) {
    context.signal.throwIfAborted();
    const { message } = error as Error;
    const text = error instanceof ToolRefusal ? message : `The tool failed: ${message}`;
    answer = { text, failed: true };
  }
  answer = { ...answer, text: [answer.text, ...news].filter(Boolean).join('\n\n') };
  // Reads the secret files again after every tool call, so that new secrets are removed from the displayed result. Any
  // result may contain them, even the output of a background task.
  await secrets.read();
  showResult(displayedCall, call, answer, secrets);
  context.onCall(displayedCall);
  return answer;
}

/**
 * Adds the result of a call to the transcript. Removes secrets from the result, because all members of the chat can
 * read the transcript.
 */
function showResult(
  displayedCall: DisplayedToolCall,
  call: RequestedToolCall,
  answer: ToolAnswer,
  { hide }: KnownSecrets,
): void {
  delete displayedCall.status_text;
  if (displayedCall.status === 'running')
    displayedCall.status = answer.failed ? 'failed' : 'completed';
  if (answer.summary) displayedCall.summary = hide(answer.summary);
  const mayHoldSecrets =
    answer.holdsSecrets ||
    findSecretFileInToolCall(call.input) !== null ||
    mayOutputContainSecretFile(call.input, answer.text);
  if (mayHoldSecrets) return;
  if (answer.failed) {
    displayedCall.raw_error_excerpt = truncateMiddle(hide(answer.reason ?? answer.text), EXCERPT);
  } else {
    displayedCall.raw_result_excerpt = truncateMiddle(hide(answer.text), EXCERPT);
  }
}

/** Groups the calls of a step. Calls that only read run in parallel, and every other call runs alone. */
export function groupToolCallsToRunInParallel<Call extends { name: string }>(
  calls: readonly Call[],
  tools: readonly Pick<AgentTool, 'name' | 'onlyReads'>[],
): Call[][] {
  const onlyReads = (call: Call) =>
    tools.find(({ name }) => name === call.name)?.onlyReads === true;
  const groups: Call[][] = [];
  for (const call of calls) {
    const lastGroup = groups.at(-1) ?? [];
    const hasRoom = lastGroup.length > 0 && lastGroup.length < MAX_PARALLEL_CALLS;
    if (hasRoom && lastGroup.every(onlyReads) && onlyReads(call)) lastGroup.push(call);
    else groups.push([call]);
  }
  return groups;
}

/**
 * Runs the tool calls of one step. Reports each result as soon as it is available, and returns all calls in their
 * original order.
 */
export async function runToolCalls(
  context: TurnContext,
  calls: readonly RequestedToolCall[],
  onResult: (result: ToolResultPart) => Promise<void>,
): Promise<CompletedCall[]> {
  const { secrets, timeline, tools } = context;
  await secrets.ready();
  const { tool_calls: displayedCalls } = timeline.beginCalls();
  const displayedCallsById = new Map(
    displayedCalls.map((displayedCall) => [displayedCall.tool_call_id, displayedCall]),
  );

  const runAndReport = async (call: RequestedToolCall): Promise<CompletedCall> => {
    let displayedCall = displayedCallsById.get(call.id);
    if (!displayedCall) {
      displayedCall = createDisplayedToolCall(call.id, call.name);
      displayedCalls.push(displayedCall);
    }
    if (!findSecretFileInToolCall(call.input)) {
      const visibleArguments = shortenArguments(call.input, secrets.hide);
      displayedCall.raw_arguments_text = JSON.stringify(visibleArguments);
    }
    const answer = await runCall(context, call, displayedCall);
    const result = createResultPart(call, answer);
    await onResult(result);
    const isWaiting = answer.isWaiting ?? false;
    return { name: call.name, input: call.input, output: result.output, isWaiting };
  };

  const completedCalls: CompletedCall[] = [];
  for (const group of groupToolCallsToRunInParallel(calls, tools)) {
    completedCalls.push(...(await Promise.all(group.map(runAndReport))));
  }
  return completedCalls;
}
