import type { AssistantModelMessage, UserModelMessage } from 'ai';
import type { RequestedToolCall } from '../models/model';
import { type FailureKind, ProviderFailure } from '../models/provider-failure';
import { IncomingCall } from './incoming-call';
import type { ContextCompactor } from './memory/context-compactor';
import type { ConversationMemory } from './memory/conversation-memory';
import { RefusedFiles } from './memory/refused-files';
import { removeTextRefusedByModelProvider } from './memory/refused-text';
import { findIndexAfterLastModelOutput } from './memory/shorten-conversation';
import { RepeatedStepCounter } from './repeated-steps';
import { runToolCalls, type TurnContext } from './tool-calls';

/**
 * Errors after which the request may be repeated with a shorter or changed conversation. The provider doesn't charge
 * for requests that it refuses with these errors.
 */
const CONVERSATION_REFUSALS: ReadonlySet<FailureKind> = new Set([
  'too-long',
  'refused',
  'unknown-model',
]);

export interface AgentTurn extends TurnContext {
  instructions: string;
  memory: ConversationMemory;
  room: ContextCompactor;
  /**
   * Returns the messages with which the user has steered the turn since the last step. Each message is returned only
   * once.
   */
  takeSteering(): { commandId: string; content: string; message: UserModelMessage }[];
  onText(text: string): void;
  /** Called when the text so far turns out not to be the final answer. */
  onNarration(): void;
  /** Returns the text that the user sees during the pause before another request to the model. */
  describePause(failure: ProviderFailure, milliseconds: number): string;
  /** Called with the number of tokens that the conversation currently takes up in the model's context window. */
  onContext(tokens: number): void;
}

interface ModelStep {
  messages: AssistantModelMessage[];
  calls: RequestedToolCall[];
  contextTokens?: number;
  cut?: 'length';
}

/**
 * Asks the model for one step, and shows its output as it arrives. If the output breaks off, the text so far is kept in
 * the record.
 */
async function askModel(turn: AgentTurn): Promise<ModelStep> {
  const { timeline, model, memory, signal } = turn;
  const calls: RequestedToolCall[] = [];
  const incoming = new Map<string, IncomingCall>();
  let text = '';
  let isRestarting = false;
  const output = model.step({
    instructions: turn.instructions,
    messages: memory.messages(),
    tools: turn.tools,
    signal,
    conversationId: turn.conversationId,
  });
  try {
    for await (const part of output) {
      signal.throwIfAborted();
      // If the model has to answer again, the output of the failed attempt stays visible until new output arrives.
      if (isRestarting && part.type !== 'pause' && part.type !== 'again') {
        timeline.restartStep();
        turn.onNarration();
        incoming.clear();
        calls.length = 0;
        text = '';
        isRestarting = false;
      }
      switch (part.type) {
        case 'text':
          text += part.text;
          timeline.write(part.text);
          if (incoming.size === 0) turn.onText(part.text);
          break;
        case 'progress':
          timeline.addProgressText(part.text);
          break;
        case 'call-input': {
          let call = incoming.get(part.id);
          if (!call) {
            call = new IncomingCall(part.id, part.name, turn.tools, turn.secrets);
            incoming.set(part.id, call);
            timeline.beginCalls().tool_calls.push(call.shown);
            turn.onNarration();
          }
          await call.write(part.text);
          break;
        }
        case 'call':
          calls.push(part.call);
          break;
        case 'pause':
          timeline.pause(turn.describePause(part.failure, part.milliseconds));
          break;
        case 'again':
          timeline.pause(null);
          isRestarting = true;
          break;
        case 'end': {
          const { type: _, ...end } = part;
          return { ...end, calls };
        }
      }
      turn.onChange();
    }
    throw new ProviderFailure('broken-off');
  } catch (error) {
    if (error instanceof ProviderFailure && error.kind === 'filtered') {
      // Removes the texts that the provider has refused. Otherwise, the provider would refuse every later request as
      // well.
      await memory.replace(removeTextRefusedByModelProvider(memory.entries));
    } else if (text.trim()) {
      await memory.add({ type: 'said', messages: [{ role: 'assistant', content: text }] });
    }
    throw error;
  }
}

/**
 * Changes the conversation in a way that could make the provider accept it. Returns false if there was nothing to
 * change.
 */
type Remedy = (refusal: ProviderFailure) => Promise<boolean>;

async function applyNextRemedy(remedies: Remedy[], refusal: ProviderFailure): Promise<boolean> {
  while (remedies.length > 0) {
    const remedy = remedies.shift();
    const hasChanged = await remedy?.(refusal);
    if (hasChanged) return true;
  }
  return false;
}

/**
 * Asks the model for one step. If the provider refuses the conversation, shortens it or leaves out files, and asks
 * again.
 */
async function askAndHandleRefusals(turn: AgentTurn): Promise<ModelStep> {
  const { room, memory, timeline } = turn;
  await room.compactIfNeeded();
  const files = new RefusedFiles(memory);
  const remedies: Remedy[] = [
    async ({ kind }) => {
      if (kind !== 'too-long') return false;
      await room.compactAfterRefusal();
      return true;
    },
    (refusal) => files.leaveOut(refusal, findIndexAfterLastModelOutput(memory.entries)),
    (refusal) => files.leaveOut(refusal, 0),
  ];
  let firstRefusal: ProviderFailure | null = null;
  for (;;) {
    try {
      const step = await askModel(turn);
      if (files.notice) timeline.show('markdown', { content: files.notice });
      return step;
    } catch (error) {
      const isRefusal = error instanceof ProviderFailure && CONVERSATION_REFUSALS.has(error.kind);
      if (!isRefusal) throw error;
      firstRefusal ??= error;
      const hasChanged = await applyNextRemedy(remedies, error);
      if (hasChanged) continue;
      await files.restore();
      throw firstRefusal;
    }
  }
}

/** Asks the model and runs the tools that it calls, step by step, until the model answers without calling a tool. */
export async function runAgentTurn(turn: AgentTurn): Promise<void> {
  const { timeline, memory, signal } = turn;
  const repetitions = new RepeatedStepCounter();
  let wasLastStepCut = false;
  for (;;) {
    signal.throwIfAborted();
    const { messages, calls, contextTokens, cut } = await askAndHandleRefusals(turn);
    // Stores the model's messages before any tool runs. Otherwise, the tools could run a second time after a crash.
    if (messages.length > 0) {
      await memory.add({ type: 'said', messages, tokens: contextTokens || undefined });
    }
    if (contextTokens) {
      turn.room.count(contextTokens);
      turn.onContext(contextTokens);
    }
    if (calls.length > 0) {
      turn.onNarration();
      const completedCalls = await runToolCalls(turn, calls, (result) =>
        memory.add({ type: 'result', result }),
      );
      repetitions.note(completedCalls);
    }
    // If a tool call was cut off because it was too long, the model may try once more with a shorter one.
    const mayTryAgain = calls.length > 0 && !wasLastStepCut;
    if (cut && !mayTryAgain) throw new ProviderFailure(cut);
    wasLastStepCut = cut !== undefined;
    timeline.endStep();

    const steeringMessages = turn.takeSteering();
    if (calls.length === 0 && steeringMessages.length === 0) return;
    for (const { commandId, content, message } of steeringMessages) {
      timeline.steer(content);
      turn.onNarration();
      await memory.add({ type: 'heard', command_id: commandId, message });
    }
    turn.onChange();
  }
}
