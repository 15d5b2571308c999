/*
 * Runs the agent turns that the service assigns and reports how each one ends. `receive`
 * dispatches the service's messages: a start creates a timeline, a reporter and an `ActiveTurn`,
 * and `#run` waits for the conversation's previous turn before `#work` gathers the input and calls
 * the agent. Steering commands queue up in the turn until the agent takes them, and a stop travels
 * through the turn's abort signal. A turn leaves `#active` when it ends, but its reporter stays in
 * `#reporters` until the service confirms the report, so the two maps cover different periods.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { ModelMessage } from 'ai';
import type {
  ConversationCommand,
  RuntimeToService,
  ServiceToRuntime,
  TurnError,
} from '../runtime-link';
import { agentInstructions } from './agent-instructions';
import type { AgentTool } from './agent-tool';
import { runAgentTurn } from './agent-turn';
import { AttachmentsTooLarge, readAttachments } from './attachments';
import { type ChosenModel, chooseModel } from './choose-model';
import { CloudRefusal, type CloudRequests, CloudUnreachable } from './cloud-requests';
import { readConversation } from './conversation-record';
import type { Credentials } from './credentials';
import type { EventStream } from './event-stream';
import { LiveAnswer } from './live-answer';
import { readModelSelection } from './model';
import type { PermissionRequests } from './permission-requests';
import type { ProjectPaths } from './project-paths';
import { promptText } from './prompt-text';
import { TurnReporter } from './turn-reporter';
import { type ShownCall, TurnTimeline } from './turn-timeline';

type TurnStart = Extract<ServiceToRuntime, { type: 'turn.start' }>;
type StopReason = 'canceled' | 'interrupted';

export interface ConversationTurnsOptions {
  /**
   * Returns false if the message couldn't be sent. `#tell` relies on this to choose another way.
   */
  send(message: RuntimeToService): boolean;
  events: EventStream;
  requests: CloudRequests;
  credentials: Credentials;
  permissions: PermissionRequests;
  paths: ProjectPaths;
  /** The tools that work in the conversation's folder. */
  folderTools: AgentTool[];
  /** The tools that the desktop runs, as they are offered now. */
  desktopTools(): AgentTool[];
  log(message: string): void;
}

/** A tool that does not end at once when it is told to must not keep the user waiting. */
const STOP_PATIENCE_MS = 2_000;
const REMEMBERED_CONTEXTS = 100;
/**
 * Counted in characters of prompts and answers, not in tokens.
 */
const LONGEST_MEMORY = 400_000;
/** Providers do not say how much a model holds; most hold at least this. */
const USUAL_CONTEXT_WINDOW = 200_000;

/**
 * Serves as the abort reason, so that `#run` can tell a requested stop from a failure and knows
 * which kind of stop it was.
 */
class StoppedTurn extends Error {
  constructor(readonly reason: StopReason) {
    super(`The turn was ${reason}.`);
  }
}

interface ActiveTurn {
  start: TurnStart;
  controller: AbortController;
  steering: ConversationCommand[];
  runningCalls: Set<string>;
  ended: Promise<void>;
}

function pastMessages(history: TurnStart['history']): ModelMessage[] {
  const messages: ModelMessage[] = [];
  let length = 0;
  // Walks back from the last entry and puts each pair in front, which restores the original order.
  // With entries of 150,000, 200,000 and 100,000 characters, the sums are 100,000, 300,000 and
  // 450,000, so the first entry is left out. The loop ends at the first entry that doesn't fit, so
  // the remaining history has no gaps. If even the last entry is too long, no history is sent.
  for (const { prompt, answer } of history.toReversed()) {
    length += prompt.length + answer.length;
    if (length > LONGEST_MEMORY) break;
    // The placeholders keep each pair complete when a prompt had only attachments or a turn ended
    // without an answer.
    messages.unshift(
      { role: 'user', content: prompt || '(no text)' },
      { role: 'assistant', content: answer || '(no answer)' },
    );
  }
  return messages;
}

function failureOf(failure: unknown, chosen: ChosenModel | null): TurnError {
  if (failure instanceof AttachmentsTooLarge) {
    return {
      code: 'attachment_payload_limit_exceeded',
      message: 'The attached files are larger than 30 MB together. Send fewer or smaller files.',
      retryable: false,
    };
  }
  if (failure instanceof CloudRefusal || failure instanceof CloudUnreachable) {
    return {
      code: 'runtime_unavailable',
      message: 'Vostrel could not read what this turn needs from its service. Try again.',
      retryable: true,
      suggested_action: 'retry',
    };
  }
  // `chosen` is null if the turn failed before a model was chosen. Then, or if the model can't
  // explain the failure, the general error applies.
  return (
    chosen?.describeFailure(failure) ?? {
      code: 'actor_workflow_failed',
      message: 'The response could not be completed. Try again.',
      retryable: true,
    }
  );
}

/** The turns that the service gave this runtime: each is run once, reported, and can be steered or stopped. */
export class ConversationTurns {
  readonly #options: ConversationTurnsOptions;
  /** By conversation: there is one turn at a time in each. */
  readonly #active = new Map<string, ActiveTurn>();
  /** By command, until the service has stored the last report. */
  readonly #reporters = new Map<string, TurnReporter>();
  readonly #checkoutStates = new Map<string, unknown>();

  constructor(options: ConversationTurnsOptions) {
    this.#options = options;
  }

  running(): { conversation_id: string; command_id: string }[] {
    // Uses the reporters rather than the active turns, so a finished turn still counts while its
    // last report is unconfirmed.
    return [...this.#reporters.values()].map(({ turn }) => turn);
  }

  /** What the desktop saw of the checkout when the prompt was sent; the turn's model is told. */
  rememberCheckoutState(commandId: string, state: unknown): void {
    this.#checkoutStates.set(commandId, state);
    // A `Map` iterates in the order of insertion, so the first key is the oldest. The 101st state
    // pushes out the first one. This bounds the memory for prompts whose turn never starts here.
    for (const oldest of this.#checkoutStates.keys()) {
      if (this.#checkoutStates.size <= REMEMBERED_CONTEXTS) break;
      this.#checkoutStates.delete(oldest);
    }
  }

  receive(message: ServiceToRuntime): void {
    switch (message.type) {
      case 'registered':
        // Reports sent over an earlier connection may have been lost, so each unconfirmed one is
        // repeated after registering.
        for (const reporter of this.#reporters.values()) reporter.repeat();
        break;
      case 'turn.start':
        this.#start(message);
        break;
      case 'turn.steer': {
        const turn = this.#find(message.conversation_id, message.command_id);
        const known = turn?.steering.some(
          ({ command_id }) => command_id === message.command.command_id,
        );
        // Drops a command that is already waiting in the queue, and any command for a turn that
        // isn't active.
        if (turn && !known) turn.steering.push(message.command);
        break;
      }
      case 'turn.stop':
        this.#stop(this.#find(message.conversation_id, message.command_id), message.reason);
        break;
      case 'turn.stored':
        // `stored` decides whether this revision settles the report. Until it returns true, the
        // reporter is kept so that it can repeat the report.
        if (this.#reporters.get(message.command_id)?.stored(message.revision)) {
          this.#reporters.delete(message.command_id);
        }
        break;
    }
  }

  /** Stops at once what the desktop's user stopped; the service learns of it by the report. */
  cancel(
    conversationId: string,
    commandId: string,
  ): { commandId: string; toolCalls: number } | null {
    const turn = this.#find(conversationId, commandId);
    if (!turn) return null;
    // Counted before the abort, because abort listeners run synchronously and could already change
    // the set.
    const toolCalls = turn.runningCalls.size;
    this.#stop(turn, 'canceled');
    return { commandId: turn.start.command.command_id, toolCalls };
  }

  #find(conversationId: string, commandId: string): ActiveTurn | undefined {
    const turn = this.#active.get(conversationId);
    // An empty command ID matches whichever turn is active in the conversation. Any other ID must
    // match exactly, so a late stop for an earlier turn doesn't hit its successor.
    return !commandId || turn?.start.command.command_id === commandId ? turn : undefined;
  }

  #stop(turn: ActiveTurn | undefined, reason: StopReason): void {
    // Only the first abort sets the signal's reason. If a cancellation is followed by an
    // interruption, the turn still ends as canceled.
    turn?.controller.abort(new StoppedTurn(reason));
  }

  #start(start: TurnStart): void {
    const { command_id, conversation_id } = start.command;
    const known = this.#reporters.get(command_id);
    // The service can send the same start again, for example after a reconnection. As long as the
    // reporter exists, this repeats the report instead of running the turn twice.
    if (known) {
      known.repeat();
      return;
    }
    // Must be read before the new turn replaces the old one in `#active`.
    const before = this.#active.get(conversation_id)?.ended;
    const timeline = new TurnTimeline(command_id);
    const reporter = new TurnReporter(
      { conversation_id, command_id },
      () => timeline.units(),
      (report) => this.#options.send({ type: 'turn.report', report }),
    );
    this.#reporters.set(command_id, reporter);
    const turn: ActiveTurn = {
      start,
      controller: new AbortController(),
      steering: [],
      runningCalls: new Set(),
      ended: Promise.resolve(),
    };
    this.#active.set(conversation_id, turn);
    // `#run` returns its promise at its first `await`, so the placeholder in `ended` is replaced
    // before another message can start a turn that would wait for it.
    turn.ended = this.#run(turn, timeline, reporter, before).finally(() => {
      // A newer turn may have taken this place in the meantime, and its entry must survive the end
      // of the older one.
      if (this.#active.get(conversation_id) === turn) this.#active.delete(conversation_id);
    });
  }

  async #run(
    turn: ActiveTurn,
    timeline: TurnTimeline,
    reporter: TurnReporter,
    before: Promise<void> | undefined,
  ): Promise<void> {
    const { command_id } = turn.start.command;
    const { signal } = turn.controller;
    reporter.begin();
    await before;
    const live = new LiveAnswer((event) => this.#tell(turn, event));
    let chosen: ChosenModel | null = null;
    // Never resolves. It rejects two seconds after the abort, which ends the race below even if a
    // tool ignores the signal. The timer doesn't keep the process alive.
    const stopped = new Promise<never>((_, reject) => {
      const giveUp = () =>
        sleep(STOP_PATIENCE_MS, undefined, { ref: false }).then(() => reject(signal.reason));
      signal.addEventListener('abort', giveUp, { once: true });
    });
    try {
      // The model is handed out through a callback because `#work` may reject later, and
      // `failureOf` then needs the model to describe the error.
      const work = this.#work(turn, timeline, reporter, live, (model) => {
        chosen = model;
      });
      // `#work` resolves to an error if the turn couldn't begin, and to null if it completed. If
      // it still completes within the two seconds after a stop, the turn counts as completed. The
      // race also handles a later rejection of the losing promise, so that one doesn't surface as
      // unhandled.
      const refusal = await Promise.race([work, stopped]);
      live.flush();
      timeline.finish(refusal ? 'failed' : 'completed');
      reporter.finish(refusal ? 'failed' : 'completed', timeline.units(refusal), refusal, {});
    } catch (failure) {
      live.flush();
      // Checks the signal instead of the caught error, because aborted work may reject with an
      // error of its own.
      if (signal.reason instanceof StoppedTurn) {
        const { reason } = signal.reason;
        // The timeline and the report use different words for the same end: an interrupted turn is
        // `steered` in the timeline but `interrupted` in the report.
        timeline.finish(reason === 'interrupted' ? 'steered' : 'canceled');
        reporter.finish(reason, timeline.units(), null, {});
      } else {
        const error = failureOf(failure, chosen);
        this.#options.log(
          `turn ${command_id} failed: ${error.code}: ${(failure as Error)?.message}`,
        );
        timeline.finish('failed');
        reporter.finish('failed', timeline.units(error), error, {});
      }
    }
  }

  /** Does the turn; answers with an error where it cannot even begin. */
  async #work(
    turn: ActiveTurn,
    timeline: TurnTimeline,
    reporter: TurnReporter,
    live: LiveAnswer,
    onChosen: (model: ChosenModel) => void,
  ): Promise<TurnError | null> {
    const { requests, credentials, permissions, paths, folderTools, desktopTools } = this.#options;
    const { command, history } = turn.start;
    const { signal } = turn.controller;
    const conversation = await readConversation(requests, command.conversation_id, signal);
    permissions.setMode(command.conversation_id, conversation.permissionMode);
    // Without a folder, the turn still runs, but only with the tools of the desktop.
    const folder = conversation.folder ? await paths.find(conversation.folder) : null;

    const selection = readModelSelection(command.metadata.model_selection);
    // A selection sent with the prompt takes precedence over the one stored in the conversation.
    const chosen = chooseModel(
      selection ?? conversation.modelSelection,
      credentials.current.providerKeys,
    );
    // Only an error has a `code`. It is returned rather than thrown, so `#run` reports it
    // unchanged instead of passing it through `failureOf`.
    if ('code' in chosen) return chosen;
    onChosen(chosen);

    const checkoutState = this.#checkoutStates.get(command.command_id);
    // Each state serves one turn, so it is removed as soon as it has been read.
    this.#checkoutStates.delete(command.command_id);
    const names = command.metadata.attachment_filenames;
    const attachments = await readAttachments(
      requests,
      command.conversation_id,
      Array.isArray(names) ? names.map(String) : [],
      signal,
    );
    const text = promptText(command, chosen.rehearsal ? undefined : checkoutState);
    await runAgentTurn({
      conversationId: command.conversation_id,
      folder: folder ?? '',
      instructions: agentInstructions(folder, new Date()),
      messages: [
        ...pastMessages(history),
        {
          role: 'user',
          content: attachments.length > 0 ? [{ type: 'text', text }, ...attachments] : text,
        },
      ],
      model: chosen.model,
      tools: [...(folder ? folderTools : []), ...desktopTools()],
      permissions,
      timeline,
      signal,
      takeSteering: () => this.#takeSteering(turn),
      onText: (words) => live.write(words),
      onNarration: () => live.clear(),
      onCall: (call) => this.#showCall(turn, call, reporter),
      onContext: (tokens) =>
        this.#tell(turn, {
          type: 'context.usage',
          estimate: { total_tokens: tokens, context_window_tokens: USUAL_CONTEXT_WINDOW },
          compacted: false,
          turn_revision: null,
        }),
      onChange: () => reporter.changed(),
    });
    return null;
  }

  #takeSteering(turn: ActiveTurn): { content: string; text: string }[] {
    const { command_id, conversation_id } = turn.start.command;
    // `splice(0)` empties the queue while returning its content, so no command is taken twice. The
    // service learns that a command was used at this moment, not when it was queued.
    return turn.steering.splice(0).map((command) => {
      this.#options.send({
        type: 'turn.steered',
        conversation_id,
        command_id,
        steering_command_id: command.command_id,
      });
      return { content: command.content, text: promptText(command) };
    });
  }

  #showCall(turn: ActiveTurn, call: ShownCall, reporter: TurnReporter): void {
    // A set counts a call once even if it is shown as running several times. `cancel` returns its
    // size.
    if (call.status === 'running') turn.runningCalls.add(call.tool_call_id);
    else turn.runningCalls.delete(call.tool_call_id);
    this.#tell(turn, {
      type: 'timeline.block',
      op: 'tool_call',
      block_id: null,
      block: null,
      group: null,
      tool_call: { ...call },
    });
    reporter.changed();
  }

  /** The service's channel reaches every window, the host's too; only without it the desktop is told here. */
  #tell(turn: ActiveTurn, content: { type: string } & Record<string, unknown>): void {
    const { conversation_id } = turn.start.command;
    // The two IDs come last, so they override fields of the same name in `content`.
    const event = { ...content, conversation_id, message_id: turn.start.assistant_message_id };
    if (!this.#options.send({ type: 'conversation.event', conversation_id, event })) {
      this.#options.events.emit(event);
    }
  }
}
