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
import type { CheckoutDescription } from '../checkout-state';

export interface RecordedPrompt {
  command_id: string;
  message: UserModelMessage;
  /** The new information about the chat's checkout that the message contains. */
  checkout?: CheckoutDescription | undefined;
}

/** An entry in the runtime's record of a conversation. The entries are in chronological order. */
export type MemoryEntry =
  /** A prompt, or a message with which the user steered the turn. */
  | ({ type: 'heard' } & RecordedPrompt)
  /** A turn that is known only from the cloud service, for example because it ran on another computer. */
  | { type: 'told'; command_id: string; prompt: string; answer: string }
  /**
   * The project's rules. They apply until the next entry of this type. The text is empty if the rules file was deleted.
   */
  | { type: 'rules'; text: string }
  /**
   * The model's messages in one step. `tokens` is the length of the conversation up to here, as counted by the
   * provider.
   */
  | { type: 'said'; messages: AssistantModelMessage[]; tokens?: number | undefined }
  | { type: 'result'; result: ToolResultPart }
  /** A message from the runtime to the model. */
  | { type: 'remark'; text: string }
  /** A summary that replaces all earlier entries. The agent's last plan is kept word for word. */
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

/** Parses a line of the record. Returns null if the line was cut off or has an unknown format. */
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

function getToolCalls(messages: AssistantModelMessage[]): OpenCall[] {
  const calls: OpenCall[] = [];
  for (const { content } of messages) {
    if (typeof content === 'string') continue;
    for (const part of content) {
      // Skips tools that the provider itself runs, because their results are already part of the message.
      if (part.type !== 'tool-call' || part.providerExecuted) continue;
      calls.push({ toolCallId: part.toolCallId, toolName: part.toolName });
    }
  }
  return calls;
}

const INTERRUPTED =
  'This call was interrupted, but may have taken effect. Check this before you repeat the call.';

function getResult({ toolCallId, toolName, result }: OpenCall): ToolResultPart {
  return (
    result ?? {
      type: 'tool-result',
      toolCallId,
      toolName,
      output: { type: 'error-text', value: INTERRUPTED },
    }
  );
}

const formatRules = (text: string): string =>
  text
    ? `My instructions for all work in this project, from its file AGENTS.md:\n\n${text}`
    : 'The project no longer has a file AGENTS.md. Its earlier instructions no longer apply.';

/** Converts any entry other than a tool result to messages for the model. */
function convertEntry(entry: Exclude<MemoryEntry, { type: 'result' }>): ModelMessage[] {
  switch (entry.type) {
    // A prompt, or another message from the user.
    case 'heard':
      return [entry.message];
    // A turn of which only the prompt and the answer are known.
    case 'told':
      return [
        { role: 'user', content: entry.prompt || '(no text)' },
        { role: 'assistant', content: entry.answer || '(no answer)' },
      ];
    // The messages that the model wrote in one step.
    case 'said': {
      const lastMessage = entry.messages.at(-1);
      // Removes unfinished reasoning, which older versions of Vostrel saved. Providers refuse messages that contain it.
      const endOfStep = lastMessage ? removeTrailingReasoning(lastMessage) : [];
      return [...entry.messages.slice(0, -1), ...endOfStep];
    }
    case 'rules':
      return [{ role: 'user', content: formatRules(entry.text) }];
    case 'remark':
      return [{ role: 'user', content: entry.text }];
    case 'summary': {
      const planText = entry.plan && `\n\nYour last call of ${PLAN_TOOL}:\n${entry.plan}`;
      return [{ role: 'user', content: entry.text + (planText ?? '') }];
    }
  }
}

/**
 * Converts the record to messages for the model. Every tool call gets exactly one result, as providers require, even if
 * the record was cut off.
 */
export function createModelMessages(entries: readonly MemoryEntry[]): ModelMessage[] {
  const messages: ModelMessage[] = [];
  let openCalls: OpenCall[] = [];
  const addResults = () => {
    if (openCalls.length > 0) messages.push({ role: 'tool', content: openCalls.map(getResult) });
    openCalls = [];
  };
  for (const entry of entries) {
    if (entry.type === 'result') {
      const { result } = entry;
      // Some providers use the same call IDs again in every step, so a call that already has a result is skipped.
      const call = openCalls.find((open) => open.toolCallId === result.toolCallId && !open.result);
      if (call) call.result = result;
      continue;
    }
    addResults();
    messages.push(...convertEntry(entry));
    if (entry.type === 'said') openCalls = getToolCalls(entry.messages);
  }
  addResults();
  return messages;
}

/** Returns the model's latest plan, or undefined if there is none. */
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

/** Returns the answer at the end of the record, or null if the last turn isn't finished. */
export function findFinalAnswer(entries: readonly MemoryEntry[]): string | null {
  const lastEntry = entries.at(-1);
  if (lastEntry?.type !== 'said' || getToolCalls(lastEntry.messages).length > 0) return null;
  let answer = '';
  for (const { content } of lastEntry.messages) {
    if (typeof content === 'string') answer += content;
    else for (const part of content) answer += part.type === 'text' ? part.text : '';
  }
  return answer;
}
