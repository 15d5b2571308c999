import { setMaxListeners } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import type { UserContent, UserModelMessage } from 'ai';
import { findReasonCheckoutIsUnusable } from '../../../base/node/git';
import {
  type ConversationCommand,
  type PastTurn,
  type RuntimeToService,
  type ServiceToRuntime,
  type TurnError,
  USER_LEFT_ERROR,
} from '../../runtime-link';
import { CloudRefusal, type CloudRequests, CloudUnreachable } from '../cloud/cloud-requests';
import type { Credentials } from '../credentials';
import type { EventStream } from '../event-stream';
import type { ChatGptSignIns } from '../models/chatgpt-sign-in';
import { type ChosenModel, chooseModel } from '../models/choose-model';
import { chooseHostModelForCollaborator } from '../models/choose-model-for-collaborator';
import { parseModelSelection, TURN_ENDED } from '../models/model';
import { addTypedTextsAsMetadata } from '../models/rehearsal-model';
import type { AgentTool } from '../tools/agent-tool';
import type { AttachedTexts } from '../tools/attached-texts';
import { ChangedFiles } from '../tools/changed-files';
import { createDeploymentEnvironmentTool } from '../tools/deployment-environment-tool';
import { planningTools } from '../tools/planning-tools';
import type { PermittedFolders } from '../tools/project-paths';
import { createPublishTool, PUBLISH_TOOL } from '../tools/publish-tool';
import { createPublishedOutputTool } from '../tools/published-output-tool';
import { restoreChangesSetAsideByAgent } from '../tools/shared-stash';
import type { ShellCommands } from '../tools/shell-commands';
import { createTaskBoardTools } from '../tools/task-board-tools';
import { createAgentInstructions } from './agent-instructions';
import { runAgentTurn } from './agent-turn';
import { AttachmentsTooLarge, readAttachments } from './attachments';
import {
  type CheckoutDescription,
  formatCheckoutState,
  getChangedPartsOfCheckoutState,
  WORK_ELSEWHERE,
} from './checkout-state';
import { type ConversationRecord, readConversation } from './conversation-record';
import { createDelegateTaskTool } from './delegate-task-tool';
import { KnownSecrets } from './known-secrets';
import { ContextCompactor } from './memory/context-compactor';
import { ConversationMemory, type MemoryStore } from './memory/conversation-memory';
import { describeNewerCommitsOnMainBranch } from './missing-commits';
import type { PermissionRequests } from './permission-requests';
import { readProjectRules } from './project-rules';
import {
  formatPromptForModel,
  getSubagentTitleAndOutcome,
  getTextsTypedByUser,
  isSubagentResult,
  prependCollaboratorHeading,
  prependSubagentResultHeading,
} from './prompt-text';
import { RepeatedStepError } from './repeated-steps';
import { StreamedAnswer } from './streamed-answer';
import { runWithRestrictionsForCollaborator } from './tool-calls';
import { createPromptAuthorWithNameLookup, type PromptAuthor } from './turn-collaborator';
import { TurnReporter } from './turn-reporter';
import { TurnRepository, type TurnRepositoryOptions } from './turn-repository';
import { type DisplayedToolCall, type HandedOverDocument, TurnTimeline } from './turn-timeline';
import { WorkingFolder } from './working-folder';

export type TurnStart = Extract<ServiceToRuntime, { type: 'turn.start' }>;
type TurnSteering = Extract<ServiceToRuntime, { type: 'turn.steer' }>;
type StopReason = Extract<ServiceToRuntime, { type: 'turn.stop' }>['reason'];

/** The objects and functions that all turns share. */
export interface TurnServices {
  /** Returns whether this process is connected to the cloud service. */
  linked(): boolean;
  send(message: RuntimeToService): boolean;
  events: EventStream;
  requests: CloudRequests;
  credentials: Credentials;
  chatGptSignIns: ChatGptSignIns;
  permissions: PermissionRequests;
  paths: PermittedFolders;
  /** The folders in which the running turns work. */
  workingFolders: Set<WorkingFolder>;
  memory: MemoryStore;
  attachedTexts: AttachedTexts;
  /** The tools that work in the conversation's folder. */
  folderTools: AgentTool[];
  /** The commands that agents have left running. */
  tasks: Pick<ShellCommands, 'forget' | 'stopAll'>;
  /** Returns the tools that the desktop currently offers. The desktop itself runs them. */
  desktopTools(): AgentTool[];
  callDesktop: TurnRepositoryOptions['callDesktop'];
  identity: TurnRepositoryOptions['identity'];
  log(message: string): void;
}

/**
 * How long a stopped turn waits for tools that don't end at once. It is short, because the user has to wait as well.
 */
const STOP_PATIENCE_MS = 2_000;

class TurnStoppedError extends Error {
  constructor(readonly reason: StopReason) {
    super(`The agent was stopped. Reason: ${reason}.`);
  }
}

/** The reason for ending a turn when the user quits or signs out. */
class UserLeftError extends Error {}

/** Returns the error that the user sees after a turn has failed. */
function failureOf(failure: unknown, chosen: ChosenModel | null): TurnError {
  if (failure instanceof UserLeftError) return USER_LEFT_ERROR;
  if (failure instanceof AttachmentsTooLarge) {
    return {
      code: 'attachment_payload_limit_exceeded',
      message: 'The attached files are larger than 20 MB in total. Attach fewer or smaller files.',
      retryable: false,
    };
  }
  if (failure instanceof CloudRefusal || failure instanceof CloudUnreachable) {
    return {
      code: 'runtime_unavailable',
      message: 'Vostrel could not load this chat from the cloud service. Try again.',
      retryable: true,
      suggested_action: 'retry',
    };
  }
  if (failure instanceof RepeatedStepError) {
    return {
      code: 'actor_workflow_failed',
      message: `The agent was stopped because it kept repeating itself. ${failure.message} Tell the agent what to do instead.`,
      retryable: false,
    };
  }
  return (
    chosen?.describeFailure(failure) ?? {
      code: 'actor_workflow_failed',
      message: 'The response could not be completed. Try again.',
      retryable: true,
    }
  );
}

interface TurnEnd {
  status: 'completed' | 'failed' | StopReason;
  error: TurnError | null;
}

/** One turn of an agent, from the cloud service's request to the last report. */
export class RunningTurn {
  readonly commandId: string;
  readonly reporter: TurnReporter;
  readonly #start: TurnStart;
  readonly #services: TurnServices;
  readonly #timeline: TurnTimeline;
  readonly #streamedAnswer = new StreamedAnswer((event) => this.#sendEvent(event));
  readonly #changes = new ChangedFiles();
  readonly #controller = new AbortController();
  readonly #steering: TurnSteering[] = [];
  readonly #runningCalls = new Set<string>();
  readonly #repository: TurnRepository;
  #workingFolder: WorkingFolder | null = null;
  #chosenModel: ChosenModel | null = null;
  #memory: ConversationMemory | null = null;
  /** How the turn ended. This is set before the last report is sent. */
  #end: TurnEnd | null = null;
  /** The last collaborator who started or steered the turn, or null if only this desktop's user did. */
  #guest: PromptAuthor | null = null;
  /**
   * The ID of the latest message that a collaborator has sent in this turn. If there is none, this is the ID of the
   * prompt that started the turn.
   */
  #promptId: string;

  constructor(start: TurnStart, services: TurnServices) {
    const { command_id, conversation_id } = start.command;
    // Prevents Node.js from warning about too many listeners, because all parallel tool calls listen to this signal.
    setMaxListeners(0, this.#controller.signal);
    this.commandId = command_id;
    this.#start = start;
    this.#promptId = command_id;
    this.#services = services;
    this.#workForAuthor(start.command, start.author_has_left);
    this.#repository = new TurnRepository({
      chatId: this.#chatId,
      command_id,
      assistant_message_id: start.assistant_message_id,
      identity: services.identity,
      callDesktop: services.callDesktop,
      log: services.log,
    });
    this.#timeline = new TurnTimeline(command_id);
    this.reporter = new TurnReporter(
      { conversation_id, command_id },
      () => this.#timeline.units(),
      (report) => services.send({ type: 'turn.report', report }),
    );
  }

  /**
   * The ID of the chat in which the user sees this turn. For a subagent, this is the chat that has started the
   * subagent. The subagent uses this chat's folder and permissions.
   */
  get #chatId(): string {
    return this.#start.parent_conversation_id ?? this.#start.command.conversation_id;
  }

  /** Whether the turn belongs to a subagent. */
  get #isDelegated(): boolean {
    return this.#chatId !== this.#start.command.conversation_id;
  }

  get runningCalls(): number {
    return this.#runningCalls.size;
  }

  steer(steering: TurnSteering): void {
    const { command_id } = steering.command;
    const waits = this.#steering.some(({ command }) => command.command_id === command_id);
    if (!waits && !this.reporter.steeredBy.includes(command_id)) this.#steering.push(steering);
  }

  stop(reason: StopReason): void {
    this.#controller.abort(new TurnStoppedError(reason));
  }

  /**
   * Ends the turn because the user quits or signs out. Sends the last report immediately, because the process may end
   * before everything is cleaned up.
   */
  endForUserExit(): void {
    const { reason } = this.#controller.signal;
    const end: TurnEnd =
      reason instanceof TurnStoppedError
        ? { status: reason.reason, error: null }
        : { status: 'failed', error: USER_LEFT_ERROR };
    const { status, error } = this.#end ?? this.#settle(end);
    this.reporter.finish(status, this.#timeline.units(error), error, {});
    this.#controller.abort(new UserLeftError());
  }

  /** Runs the turn. Never throws an error, because the last report contains every outcome, including failures. */
  async run(before: Promise<void> | undefined, checkout?: CheckoutDescription): Promise<void> {
    const { signal } = this.#controller;
    this.reporter.begin();
    await before;
    const stopped = new Promise<never>((_, reject) => {
      const giveUp = () =>
        sleep(STOP_PATIENCE_MS, undefined, { ref: false }).then(() => reject(signal.reason));
      signal.addEventListener('abort', giveUp, { once: true });
    });
    try {
      const refusal = await Promise.race([this.#work(checkout), stopped]);
      await this.#finish(refusal ? 'failed' : 'completed', refusal);
    } catch (failure) {
      if (signal.reason instanceof TurnStoppedError) {
        await this.#finish(signal.reason.reason, null);
        return;
      }
      const error = failureOf(signal.reason ?? failure, this.#chosenModel);
      this.#services.log(
        `turn ${this.commandId} failed: ${error.code}: ${(failure as Error)?.message}`,
      );
      await this.#finish('failed', error);
    }
  }

  #settle(end: TurnEnd): TurnEnd {
    const { status, error } = end;
    if (status === 'interrupted') this.#timeline.finish('steered');
    else if (error === USER_LEFT_ERROR) this.#timeline.finish('canceled');
    else this.#timeline.finish(status);
    this.#end = end;
    return end;
  }

  async #finish(status: TurnEnd['status'], error: TurnError | null): Promise<void> {
    void this.#repository.release();
    this.#streamedAnswer.flush();
    this.#settle({ status, error });
    if (status !== 'completed') {
      const reason = error?.code ?? (status === 'canceled' ? 'the user stopped it' : status);
      await this.#memory?.add({ type: 'remark', text: `${TURN_ENDED}: ${reason}]` });
    }
    await this.#memory?.close();
    if (this.#workingFolder) this.#services.workingFolders.delete(this.#workingFolder);
    await this.#restoreSetAsideChanges();
    const changes = this.#workingFolder
      ? await this.#changes.summary(this.#workingFolder.folder)
      : null;
    if (changes) this.#timeline.show('diff', changes);
    this.reporter.finish(status, this.#timeline.units(error), error, {});
    this.#services.events.request({ type: 'sidecar.turn_ended', conversationId: this.#chatId });
    const { document } = this.#timeline;
    if (status === 'completed' && document) this.#announceDocument(document);
  }

  /** Prepares and runs the agent. Returns an error if the turn can't begin. */
  async #work(checkout: CheckoutDescription = {}): Promise<TurnError | null> {
    const { requests, permissions } = this.#services;
    const { command, history } = this.#start;
    const { command_id, conversation_id, metadata } = command;
    const { signal } = this.#controller;
    const chatId = this.#chatId;
    const isDelegated = this.#isDelegated;
    const attachmentIds = metadata.attachment_filenames;
    const conversationPromise = readConversation(requests, chatId, signal);
    const [conversation, chosen, memory, attachments] = await Promise.all([
      conversationPromise,
      this.#chooseModel(conversationPromise),
      ConversationMemory.open(this.#services.memory, conversation_id),
      readAttachments(
        this.#services,
        conversation_id,
        Array.isArray(attachmentIds) ? attachmentIds.map(String) : [],
        signal,
      ),
    ]);
    permissions.setMode(chatId, conversation.permissionMode);
    const ownFolder = await this.#openWorkingFolder(conversation);
    if ('code' in chosen) return chosen;
    this.#chosenModel = chosen;

    this.#memory = memory;
    const pastTurns = history.map((turn) => this.#readPast(turn));
    await memory.addMissingTurns(pastTurns, command_id);

    const restoredChanges = await this.#restoreSetAsideChanges();
    let newState: CheckoutDescription = {};
    if (!chosen.rehearsal && !isSubagentResult(command)) {
      const { isWorktree, baseBranch, hasWorkElsewhere } = conversation;
      const canMissCommits = isWorktree && ownFolder && baseBranch;
      const state = {
        ...checkout,
        ...(hasWorkElsewhere && WORK_ELSEWHERE),
        ...restoredChanges,
        ...(canMissCommits && (await describeNewerCommitsOnMainBranch(ownFolder, baseBranch))),
      };
      newState = getChangedPartsOfCheckoutState(state, memory.checkout);
    }

    const promptText = formatPromptForModel(command, formatCheckoutState(newState));
    const text = chosen.rehearsal
      ? promptText
      : this.#markCollaboratorText(command.author_id, promptText);
    const content = [...(text ? [{ type: 'text' as const, text }] : []), ...attachments];
    const message = this.#messageFrom(command, content);
    const rules = chosen.rehearsal ? null : await this.#readRules();
    const answer = await memory.addPrompt({ command_id, message, checkout: newState }, rules);
    if (answer !== null) {
      this.#timeline.write(answer);
      return null;
    }

    const instructions = createAgentInstructions(
      { hasFolder: this.#workingFolder !== null, isDelegated, uiLibrary: conversation.uiLibrary },
      new Date(),
    );
    const tools = this.#createTools(conversation.projectId);
    const room = new ContextCompactor({
      memory,
      model: chosen.model,
      turnId: command_id,
      overhead: [instructions, tools],
      signal,
      onCompacted: (tokens) => this.#showContext(tokens, chosen.model.window, true),
    });
    const secrets = new KnownSecrets(this.#workingFolder);
    void secrets.read();
    await runAgentTurn({
      conversationId: conversation_id,
      chatId,
      delegatedTitle: isDelegated ? getSubagentTitleAndOutcome(command).title : '',
      workingFolder: this.#workingFolder,
      instructions,
      memory,
      room,
      model: chosen.model,
      tools,
      permissions,
      timeline: this.#timeline,
      changes: this.#changes,
      secrets,
      guest: () => this.#guest,
      gitSettingsFor: (...line) => this.#repository.createGitEnvironment(...line, signal),
      followMerge: (line) => this.#repository.reportMerge(line, signal),
      signal,
      takeSteering: () => this.#takeSteering(),
      onText: (words) => this.#streamedAnswer.write(words),
      onNarration: () => this.#streamedAnswer.clear(),
      describePause: chosen.describePause,
      onCall: (call) => this.#showCall(call),
      onContext: (tokens) => this.#showContext(tokens, chosen.model.window),
      onChange: () => this.reporter.changed(),
      onFolderChange: (commandBegan) =>
        this.#services.events.request({
          type: 'sidecar.folder_changed',
          conversationId: chatId,
          commandBegan,
        }),
    });
    return null;
  }

  /** Chooses the model that was selected for the prompt or, if none was, the one of the conversation. */
  async #chooseModel(conversation: Promise<ConversationRecord>): Promise<ChosenModel | TurnError> {
    const { content, metadata } = this.#start.command;
    const { signal } = this.#controller;
    const selection =
      parseModelSelection(metadata.model_selection) ?? (await conversation).modelSelection;
    return this.#guest
      ? await chooseHostModelForCollaborator(selection, content, this.#services, signal)
      : await chooseModel(selection, this.#services, signal);
  }

  /**
   * Sets the agent's working folder to the conversation's own folder. If that folder doesn't exist, the agent starts in
   * the project folder. Returns the path of the conversation's own folder, or null if it doesn't exist.
   */
  async #openWorkingFolder(conversation: ConversationRecord): Promise<string | null> {
    const { requests, paths, workingFolders } = this.#services;
    const { isWorktree, isBound, folder: recordedFolder, project } = conversation;
    const isLost =
      isWorktree && recordedFolder && findReasonCheckoutIsUnusable(recordedFolder, true);
    const ownFolder = recordedFolder && !isLost ? await paths.find(recordedFolder) : null;
    const folder = ownFolder ?? (project && (await paths.find(project)));
    if (!folder) return null;
    this.#workingFolder = new WorkingFolder(
      this.#chatId,
      { folder, project: project ?? folder },
      requests,
      paths,
      workingFolders,
      isBound && ownFolder !== null,
      isLost ? recordedFolder : null,
    );
    workingFolders.add(this.#workingFolder);
    return ownFolder;
  }

  /** Reads the project's rules. Returns null if there is no folder that the author of the prompt may read. */
  async #readRules(): Promise<string | null> {
    const folder = this.#workingFolder?.getReadableFolder(this.#guest);
    if (!folder) return null;
    const access = { guest: () => this.#guest, workingFolder: this.#workingFolder };
    return await runWithRestrictionsForCollaborator(access, () => readProjectRules(folder));
  }

  #createTools(projectId: string | null): AgentTool[] {
    const { requests, attachedTexts, folderTools, desktopTools, callDesktop } = this.#services;
    const tools = [...planningTools, attachedTexts.tool];
    if (this.#workingFolder) tools.push(...folderTools, this.#repository.tool);
    if (projectId) {
      tools.push(
        ...createTaskBoardTools(projectId, requests, () => this.#guest !== null),
        createDeploymentEnvironmentTool(projectId, requests),
        createPublishedOutputTool(projectId, requests),
      );
    }
    for (const tool of desktopTools()) {
      const isPublishTool = tool.name === PUBLISH_TOOL && projectId;
      tools.push(isPublishTool ? createPublishTool(tool, projectId, requests, callDesktop) : tool);
    }
    if (!this.#isDelegated) tools.push(this.#delegateTool());
    return tools;
  }

  /**
   * Restores the changes that the chat's agent has stashed. A subagent must not do this, because the chat's agent may
   * still be working.
   */
  async #restoreSetAsideChanges(): Promise<CheckoutDescription> {
    if (!this.#workingFolder || this.#isDelegated) return {};
    const restoreMessage = await restoreChangesSetAsideByAgent(this.#workingFolder.folder);
    return restoreMessage ? { 'Your stashed changes': restoreMessage } : {};
  }

  #isFromThisUser = (authorId: string) => authorId === this.#services.credentials.current.accountId;

  /**
   * If a collaborator has written the text, adds a heading that says so. The heading stays in the conversation, so the
   * model also knows this in later turns.
   */
  #markCollaboratorText = (authorId: string, text: string) =>
    this.#isFromThisUser(authorId) ? text : prependCollaboratorHeading(text);

  #readPast({ author_ids = [], is_result, ...past }: PastTurn): PastTurn {
    const turn = is_result ? { ...past, prompt: prependSubagentResultHeading(past.prompt) } : past;
    return author_ids.every(this.#isFromThisUser)
      ? turn
      : { ...turn, prompt: prependCollaboratorHeading(turn.prompt) };
  }

  /**
   * If a collaborator has written the message, the rest of the turn counts as that collaborator's work, even if the
   * user also sends messages.
   */
  #workForAuthor({ author_id, command_id }: ConversationCommand, hadLeft?: boolean): void {
    if (this.#isFromThisUser(author_id)) return;
    this.#guest = createPromptAuthorWithNameLookup(
      author_id,
      this.#chatId,
      this.#services.requests,
      hadLeft,
    );
    this.#promptId = command_id;
  }

  #delegateTool(): AgentTool {
    const turn = {
      conversationId: this.#chatId,
      turnId: this.commandId,
      getPromptId: () => this.#promptId,
      hasPromptAuthorLeftChat: () => this.#guest?.hadLeft ?? false,
    };
    return createDelegateTaskTool(turn, this.#services.requests);
  }

  #messageFrom(command: ConversationCommand, content: UserContent): UserModelMessage {
    const message = { role: 'user' as const, content };
    return this.#chosenModel?.rehearsal
      ? addTypedTextsAsMetadata(message, getTextsTypedByUser(command))
      : message;
  }

  #takeSteering(): { commandId: string; content: string; message: UserModelMessage }[] {
    // Without a connection to the cloud service, reads no steering messages. The service wouldn't learn that they were
    // read, and would run each of them again as a separate turn.
    if (!this.#services.linked()) return [];
    const { command_id, conversation_id } = this.#start.command;
    return this.#steering.splice(0).map(({ command, author_has_left }) => {
      this.reporter.steeredBy.push(command.command_id);
      this.#workForAuthor(command, author_has_left);
      this.#services.send({
        type: 'turn.steered',
        conversation_id,
        command_id,
        steering_command_id: command.command_id,
      });
      const text = this.#chosenModel?.rehearsal
        ? formatPromptForModel(command)
        : this.#markCollaboratorText(command.author_id, formatPromptForModel(command));
      return {
        commandId: command.command_id,
        content: command.content,
        message: this.#messageFrom(command, text),
      };
    });
  }

  #showCall(call: DisplayedToolCall): void {
    if (call.status === 'running') this.#runningCalls.add(call.tool_call_id);
    else this.#runningCalls.delete(call.tool_call_id);
    this.#sendEvent({
      type: 'timeline.block',
      op: 'tool_call',
      block_id: null,
      block: null,
      group: null,
      tool_call: { ...call },
    });
    this.reporter.changed();
  }

  /** Shows the document at once in all windows that display the chat. */
  #announceDocument(document: HandedOverDocument): void {
    this.#sendEvent({
      type: 'workflow_event',
      artifact_type: 'doc',
      event_name: 'completed',
      data: { final_artifact: document },
      agent_id: null,
    });
  }

  #showContext(tokens: number, window: number, compacted = false): void {
    this.#sendEvent({
      type: 'context.usage',
      estimate: { total_tokens: tokens, context_window_tokens: window },
      compacted,
      turn_revision: compacted ? this.#start.execution_sequence : null,
    });
  }

  /**
   * Sends an event to all windows that display the chat, including the host's. Without a connection to the cloud
   * service, sends it directly to the desktop.
   */
  #sendEvent(content: { type: string } & Record<string, unknown>): void {
    const { conversation_id } = this.#start.command;
    const event = { ...content, conversation_id, message_id: this.#start.assistant_message_id };
    if (!this.#services.send({ type: 'conversation.event', conversation_id, event })) {
      this.#services.events.emit(event);
    }
  }
}
