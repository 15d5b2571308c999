import type { AssistantModelMessage, ModelMessage, UserModelMessage } from 'ai';
import { SUBAGENT_RESULT_HEADING } from '../turns/prompt-text';
import { type AgentModel, type ModelOutput, type ModelRequest, TURN_ENDED } from './model';
import {
  parseToolCallsInPrompt,
  REHEARSAL_PHRASES,
  type ToolCallInstruction,
} from './rehearsal-instructions';

const INTRODUCTION = [
  'I am the built-in rehearsal model. I’m not an AI, so I can’t build anything by myself. To work with an AI, open Settings\u00a0> Billing and click “Connect your AI”. There you can add an API key from Anthropic or OpenAI, or connect OpenRouter.',
  '',
  'Until you connect an AI, you can try out Vostrel with the following commands. They work without a network connection:',
  '',
  ...REHEARSAL_PHRASES.map((phrase) => `- \`${phrase}\``),
  '',
  'To run several commands, write each on its own line, or join them with “then”.',
].join('\n');

const FOR_A_PREVIEW = [
  '',
  '',
  'To start the preview of a new project, send this. Other projects may need different commands and another address:',
  '',
  '```text',
  'run npx --yes pnpm install',
  'use preview_configure {"command": "npm", "args": ["run", "dev"],',
  '  "expected_url": "http://localhost:3000"}',
  'use preview_run',
  '```',
].join('\n');

const introductionFor = (prompt: string) =>
  /\bpreview\b/i.test(prompt) ? INTRODUCTION + FOR_A_PREVIEW : INTRODUCTION;

/** The maximum number of chunks in which an answer is streamed, so that even a long one takes at most half a second. */
const MOST_PIECES = 120;
const PAUSE_MS = 4;

function textOf(message: ModelMessage): string {
  if (typeof message.content === 'string') return message.content;
  return message.content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n');
}

/**
 * Adds a separate property with only the text that the user typed, because the message itself also describes
 * attachments and quotes.
 */
export const addTypedTextsAsMetadata = (
  message: UserModelMessage,
  typedTexts: string[],
): UserModelMessage => ({
  ...message,
  providerOptions: { rehearsal: { typed: typedTexts } },
});

function typedTextsOf({ role, providerOptions }: ModelMessage): string[] {
  const typed = role === 'user' && providerOptions?.rehearsal?.typed;
  return Array.isArray(typed) ? typed.map(String) : [];
}

function toolCallsOf(message: ModelMessage): number {
  if (message.role !== 'assistant' || typeof message.content === 'string') return 0;
  return message.content.filter((part) => part.type === 'tool-call').length;
}

/** Returns the messages of the current turn, which are all those after the last completed turn. */
function currentWork(messages: ModelMessage[]): ModelMessage[] {
  const endOfLastTurn = messages.findLastIndex((message) => {
    if (message.role === 'assistant') return toolCallsOf(message) === 0;
    return message.role === 'user' && textOf(message).startsWith(TURN_ENDED);
  });
  return messages.slice(endOfLastTurn + 1);
}

function resultsOf(messages: ModelMessage[]): string[] {
  const results: string[] = [];
  for (const message of messages) {
    if (message.role !== 'tool') continue;
    for (const part of message.content) {
      if (part.type !== 'tool-result') continue;
      const { output } = part;
      const isText = output.type === 'text' || output.type === 'error-text';
      results.push(isText ? output.value : JSON.stringify(output, null, 2));
    }
  }
  return results;
}

/**
 * Formats the result of a tool. Sentences at its end, such as messages to the agent, become text, because code blocks
 * don't wrap. Everything before them becomes a code block. The content of a file is always a code block, because its
 * last sentences belong to the file.
 */
function formatResult(toolName: string, text: string): string {
  // A result without a line break is usually an error message.
  if (toolName === 'read_file' && text.includes('\n')) return createCodeBlock(text);
  const paragraphs = text.trimEnd().split('\n\n');
  const isSentence = (paragraph: string) => /^[A-Z].*\.$/.test(paragraph);
  const sentencesStart = paragraphs.findLastIndex((paragraph) => !isSentence(paragraph)) + 1;
  const output = paragraphs.splice(0, sentencesStart).join('\n\n');
  return [output && createCodeBlock(output), ...paragraphs].filter(Boolean).join('\n\n');
}

const describeResults = (
  instructions: readonly ToolCallInstruction[],
  results: readonly string[],
) =>
  instructions
    .map(({ name, says }, index) => `${says}\n\n${formatResult(name, results[index] ?? '')}`)
    .join('\n\n');

function createCodeBlock(text: string): string {
  const longest = Math.max(2, ...(text.match(/`+/g) ?? []).map((run) => run.length));
  const fence = '`'.repeat(longest + 1);
  return `${fence}text\n${text.trimEnd()}\n${fence}`;
}

function findSubagentResult(work: ModelMessage[]): string | null {
  const text = textOf(work.find(({ role }) => role === 'user') ?? { role: 'user', content: '' });
  return text.startsWith(SUBAGENT_RESULT_HEADING)
    ? text.slice(SUBAGENT_RESULT_HEADING.length).trim()
    : null;
}

/** Creates a model that follows simple instructions without a network, for tests and for people without an API key. */
export function createRuleBasedModel(
  pauseBetweenChunks: (milliseconds: number, signal: AbortSignal) => Promise<void>,
): AgentModel {
  return {
    window: Number.POSITIVE_INFINITY,
    seesFiles: false,
    async *step({ messages, signal }: ModelRequest): AsyncGenerator<ModelOutput> {
      const work = currentWork(messages);
      const result = findSubagentResult(work);
      const prompts = work.flatMap(typedTextsOf);
      const instructions = result === null ? prompts.flatMap(parseToolCallsInPrompt) : [];
      const completedCalls = work.reduce((sum, message) => sum + toolCallsOf(message), 0);
      const next = instructions[completedCalls];
      if (next) {
        yield { type: 'text', text: next.says };
        const call = { id: `call_${crypto.randomUUID()}`, name: next.name, input: next.input };
        yield { type: 'call', call };
        const spoken: AssistantModelMessage = {
          role: 'assistant',
          content: [
            { type: 'text', text: next.says },
            { type: 'tool-call', toolCallId: call.id, toolName: call.name, input: call.input },
          ],
        };
        yield { type: 'end', messages: [spoken] };
        return;
      }

      let answer: string;
      if (result !== null) answer = `The other agent has finished its task.\n\n${result}`;
      else if (completedCalls === 0) answer = introductionFor(prompts.join('\n'));
      else answer = describeResults(instructions, resultsOf(work));
      const words = answer.match(/\s*\S+/g) ?? [];
      const wordsPerPiece = Math.ceil(words.length / MOST_PIECES);
      for (let index = 0; index < words.length; index += wordsPerPiece) {
        await pauseBetweenChunks(PAUSE_MS, signal);
        yield { type: 'text', text: words.slice(index, index + wordsPerPiece).join('') };
      }
      yield { type: 'end', messages: [{ role: 'assistant', content: answer }] };
    },
  };
}
