import type { AssistantModelMessage, UserModelMessage } from 'ai';
import type { RequestedToolCall } from '../models/model';
import { type FailureKind, ProviderFailure } from '../models/provider-failure';
import { IncomingCall } from './incoming-call';
import type { ContextCompactor } from './memory/context-compactor';
import type { ConversationMemory } from './memory/conversation-memory';
import { RefusedFiles } from './memory/refused-files';
import { removeRefusedText } from './memory/refused-text';
import { findFirstUnreadEntry } from './memory/shorten-conversation';
import { RepeatedStepCounter } from './repeated-steps';
import { type TurnContext, runToolCalls } from './tool-calls';

/** What providers answer to a conversation that they do not take; of these nothing is paid. */
const REFUSALS: ReadonlySet<FailureKind> = new Set(['too-long', 'refused', 'unknown-model']);

export interface AgentTurn extends TurnContext {
  instructions: string;
  memory: ConversationMemory;
  room: ContextCompactor;
  /** The messages with which the user steered since the last step. */
  takeSteering(): { commandId: string; content: string; message: UserModelMessage }[];
  onText(text: string): void;
  /** What was streamed so far is no answer: it told of a step, or is written anew. */
  onNarration(): void;
  /** The model cannot be asked for a while. */
  describePause(failure: ProviderFailure, milliseconds: number): string;
  /** How much of the model's context the conversation fills now. */
  onContext(tokens: number): void;
}

interface SpokenStep {
  messages: AssistantModelMessage[];
  calls: RequestedToolCall[];
  contextTokens?: number;
  cut?: 'length';
}

/** Lets the model speak once, and shows it as it comes. What broke off is remembered as far as it came. */
async function askModel(turn: AgentTurn): Promise<SpokenStep> {
  const { timeline, model, memory, signal } = turn;
  const calls: RequestedToolCall[] = [];
  const incoming = new Map<string, IncomingCall>();
  let said = '';
  let beginsAnew = false;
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
      // Until there is something new, the reader keeps what had come.
      if (beginsAnew && part.type !== 'pause' && part.type !== 'again') {
        timeline.restartStep();
        turn.onNarration();
        incoming.clear();
        calls.length = 0;
        said = '';
        beginsAnew = false;
      }
      switch (part.type) {
        case 'text':
          said += part.text;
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
          beginsAnew = true;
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
      // It would be refused again with every later request.
      await memory.replace(removeRefusedText(memory.entries));
    } else if (said.trim()) {
      await memory.add({ type: 'said', messages: [{ role: 'assistant', content: said }] });
    }
    throw error;
  }
}

/** Whatever the provider refuses of the conversation is shortened or left out, as far as that helps. */
async function askWithRemedies(turn: AgentTurn): Promise<SpokenStep> {
  const { room, memory, timeline } = turn;
  await room.compactIfNeeded();
  const files = new RefusedFiles(memory);
  const remedies: ((refusal: ProviderFailure) => Promise<boolean>)[] = [
    async ({ kind }) => {
      if (kind === 'too-long') await room.compactAfterRefusal();
      return kind === 'too-long';
    },
    // New ones first: what the model has seen before was taken.
    (refusal) => files.leaveOut(refusal, findFirstUnreadEntry(memory.entries)),
    (refusal) => files.leaveOut(refusal, 0),
  ];
  let first: ProviderFailure | null = null;
  for (;;) {
    try {
      const step = await askModel(turn);
      if (files.notice) timeline.show('markdown', { content: files.notice });
      return step;
    } catch (error) {
      if (!(error instanceof ProviderFailure) || !REFUSALS.has(error.kind)) throw error;
      first ??= error;
      let isChanged = false;
      while (!isChanged && remedies.length > 0) {
        isChanged = (await remedies.shift()?.(error)) ?? false;
      }
      if (isChanged) continue;
      await files.restore();
      throw first;
    }
  }
}

/** Asks the model and runs what it calls, step by step, until it answers without calling anything. */
export async function runAgentTurn(turn: AgentTurn): Promise<void> {
  const { timeline, memory, signal } = turn;
  const repeated = new RepeatedStepCounter();
  let wasCut = false;
  for (;;) {
    signal.throwIfAborted();
    const { messages, calls, contextTokens, cut } = await askWithRemedies(turn);
    // Before anything runs: whatever happens then, it does not run unseen a second time.
    if (messages.length > 0) {
      await memory.add({ type: 'said', messages, tokens: contextTokens || undefined });
    }
    if (contextTokens) {
      turn.room.count(contextTokens);
      turn.onContext(contextTokens);
    }
    if (calls.length > 0) {
      turn.onNarration();
      repeated.note(
        await runToolCalls(turn, calls, (result) => memory.add({ type: 'result', result })),
      );
    }
    // A call that was cut off can be made again in smaller parts, but not for ever.
    if (cut && (calls.length === 0 || wasCut)) throw new ProviderFailure(cut);
    wasCut = cut !== undefined;
    timeline.endStep();

    const steering = turn.takeSteering();
    if (calls.length === 0 && steering.length === 0) return;
    for (const { commandId, content, message } of steering) {
      timeline.steer(content);
      turn.onNarration();
      await memory.add({ type: 'heard', command_id: commandId, message });
    }
    turn.onChange();
  }
}
