import {
  type AssistantModelMessage,
  type ModelMessage,
  modelMessageSchema,
  type ToolResultPart,
  type UserModelMessage,
} from 'ai';
import { z } from 'zod';
import { removeTrailingReasoning } from '../../models/remove-reasoning';
import { PLAN_TOOL } from '../../tools/planning-tools';
import type { CheckoutState } from '../checkout-state';

export interface RecordedPrompt {
  command_id: string;
  message: UserModelMessage;
  /** What the message tells of the chat's checkout. */
  checkout?: CheckoutState | undefined;
}

/** What the runtime keeps of a conversation, in the order in which it came about. */
export type MemoryEntry =
  /** A prompt, or a message with which the user steered the turn. */
  | ({ type: 'heard' } & RecordedPrompt)
  /** A turn that ran elsewhere, as the service tells of it. */
  | { type: 'told'; command_id: string; prompt: string; answer: string }
  /** The project's rules from now on; empty where it has none any more. */
  | { type: 'rules'; text: string }
  /** One step of the model, and how long the conversation was then by its provider's own count. */
  | { type: 'said'; messages: AssistantModelMessage[]; tokens?: number | undefined }
  | { type: 'result'; result: ToolResultPart }
  /** What the runtime itself has to say to the model. */
  | { type: 'remark'; text: string }
  /** Stands for all that came before it, but for the plan, which is told word for word. */
  | { type: 'summary'; command_ids: string[]; text: string; plan?: string | undefined };

const messageOf = (role: ModelMessage['role']) =>
  z.custom<never>((value) => {
    const message = modelMessageSchema.safeParse(value);
    return message.success && message.data.role === role;
  });

const entrySchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('heard'),
    command_id: z.string(),
    message: messageOf('user'),
    checkout: z.record(z.string(), z.string()).optional(),
  }),
  z.object({
    type: z.literal('told'),
    command_id: z.string(),
    prompt: z.string(),
    answer: z.string(),
  }),
  z.object({
    type: z.literal('said'),
    messages: z.array(messageOf('assistant')),
    tokens: z.number().optional(),
  }),
  z.object({
    type: z.literal('result'),
    result: z.custom<ToolResultPart>(
      (part) => modelMessageSchema.safeParse({ role: 'tool', content: [part] }).success,
    ),
  }),
  z.object({ type: z.literal('remark'), text: z.string() }),
  z.object({ type: z.literal('rules'), text: z.string() }),
  z.object({
    type: z.literal('summary'),
    command_ids: z.array(z.string()),
    text: z.string(),
    plan: z.string().optional(),
  }),
]);

/** A line of the log; null for one that was cut off or that no version of ours wrote. */
export function parseMemoryEntry(line: string): MemoryEntry | null {
  try {
    const entry = entrySchema.safeParse(JSON.parse(line));
    return entry.success ? entry.data : null;
  } catch {
    return null;
  }
}

export function getCommandIds(entry: MemoryEntry): string[] {
  if (entry.type === 'summary') return entry.command_ids;
  return 'command_id' in entry ? [entry.command_id] : [];
}

interface OpenCall {
  toolCallId: string;
  toolName: string;
  result?: ToolResultPart;
}

function callsOf(messages: AssistantModelMessage[]): OpenCall[] {
  return messages.flatMap(({ content }) =>
    typeof content === 'string'
      ? []
      : content.flatMap((part) =>
          part.type === 'tool-call' && !part.providerExecuted
            ? [{ toolCallId: part.toolCallId, toolName: part.toolName }]
            : [],
        ),
  );
}

const INTERRUPTED =
  'This call was interrupted. It may have done a part of its work: look before you repeat it.';

function resultOf({ toolCallId, toolName, result }: OpenCall): ToolResultPart {
  return (
    result ?? {
      type: 'tool-result',
      toolCallId,
      toolName,
      output: { type: 'error-text', value: INTERRUPTED },
    }
  );
}

const rulesText = (text: string): string =>
  text
    ? `My instructions for all work in this project, from its file AGENTS.md:\n\n${text}`
    : 'The project has no file AGENTS.md any more: its instructions no longer hold.';

/**
 * The conversation as a model is reminded of it. However the log ended, every call has one result,
 * which providers insist on.
 */
export function createModelMessages(entries: readonly MemoryEntry[]): ModelMessage[] {
  const messages: ModelMessage[] = [];
  let calls: OpenCall[] = [];
  const closeCalls = () => {
    if (calls.length > 0) messages.push({ role: 'tool', content: calls.map(resultOf) });
    calls = [];
  };
  for (const entry of entries) {
    if (entry.type === 'result') {
      const { result } = entry;
      // Some providers count their ids anew in every step.
      const call = calls.find((open) => open.toolCallId === result.toolCallId && !open.result);
      if (call) call.result = result;
      continue;
    }
    closeCalls();
    if (entry.type === 'said') {
      // Earlier versions kept thoughts that led to nothing.
      const last = entry.messages.at(-1);
      messages.push(...entry.messages.slice(0, -1), ...(last ? removeTrailingReasoning(last) : []));
      calls = callsOf(entry.messages);
    } else if (entry.type === 'told') {
      messages.push(
        { role: 'user', content: entry.prompt || '(no text)' },
        { role: 'assistant', content: entry.answer || '(no answer)' },
      );
    } else if (entry.type === 'heard') messages.push(entry.message);
    else if (entry.type === 'rules')
      messages.push({ role: 'user', content: rulesText(entry.text) });
    else {
      const plan = entry.type === 'summary' && entry.plan;
      const text = plan ? `${entry.text}\n\nYour last call of ${PLAN_TOOL}:\n${plan}` : entry.text;
      messages.push({ role: 'user', content: text });
    }
  }
  closeCalls();
  return messages;
}

/** The plan as the model gave it last; undefined where there is none. */
export function findLastPlan(entries: readonly MemoryEntry[]): string | undefined {
  for (const entry of entries.toReversed()) {
    if (entry.type === 'summary') return entry.plan;
    if (entry.type !== 'said') continue;
    const parts = entry.messages.flatMap(({ content }) =>
      typeof content === 'string' ? [] : content,
    );
    const call = parts.findLast((part) => part.type === 'tool-call' && part.toolName === PLAN_TOOL);
    if (call?.type === 'tool-call') return JSON.stringify(call.input);
  }
  return undefined;
}

/** The answer with which the record ends; null while there is still something to do. */
export function findFinalAnswer(entries: readonly MemoryEntry[]): string | null {
  const last = entries.at(-1);
  if (last?.type !== 'said' || callsOf(last.messages).length > 0) return null;
  return last.messages
    .map(({ content }) =>
      typeof content === 'string'
        ? content
        : content.map((part) => (part.type === 'text' ? part.text : '')).join(''),
    )
    .join('');
}
