import type { AssistantModelMessage, ModelMessage, UserModelMessage } from 'ai';
import { SUBAGENT_RESULT_HEADING } from '../turns/prompt-text';
import { type AgentModel, type ModelOutput, type ModelRequest, TURN_ENDED } from './model';
import { REHEARSAL_PHRASES, parseRehearsalInstructions } from './rehearsal-instructions';

const INTRODUCTION = [
  'I am the built-in rehearsal model. I am no AI, so I can’t build anything by myself. To work with an AI, open Settings, then Billing, and choose “Connect your AI”. There you can add an API key of Anthropic or OpenAI, or connect OpenRouter. Their models answer here from then on.',
  '',
  'Until then, you can look around with me. I need no network, and I follow plain instructions:',
  '',
  ...REHEARSAL_PHRASES.map((phrase) => `- \`${phrase}\``),
  '',
  'Put several on lines of their own, or join them with “then”.',
].join('\n');

const FOR_A_PREVIEW = [
  '',
  '',
  'For a preview of a new project, write this. Another one may need other commands and another address:',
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

/** An answer grows before the eyes, but a long one takes no longer than half a second. */
const MOST_PIECES = 120;
const PAUSE_MS = 4;

function textOf(message: ModelMessage): string {
  if (typeof message.content === 'string') return message.content;
  return message.content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n');
}

/**
 * Records what the user typed, apart from the descriptions of attachments, quotes and marks in the message. Other
 * models, which may continue the conversation later, ignore the record and read the whole message.
 */
export const addTypedTexts = (message: UserModelMessage, typed: string[]): UserModelMessage => ({
  ...message,
  providerOptions: { rehearsal: { typed } },
});

function typedTextsOf({ role, providerOptions }: ModelMessage): string[] {
  const typed = role === 'user' && providerOptions?.rehearsal?.typed;
  return Array.isArray(typed) ? typed.map(String) : [];
}

function toolCallsOf(message: ModelMessage): number {
  if (message.role !== 'assistant' || typeof message.content === 'string') return 0;
  return message.content.filter((part) => part.type === 'tool-call').length;
}

/** The messages since the last turn: what is being worked on now. */
function currentWork(messages: ModelMessage[]): ModelMessage[] {
  const ended = messages.findLastIndex((message) =>
    message.role === 'assistant'
      ? toolCallsOf(message) === 0
      : message.role === 'user' && textOf(message).startsWith(TURN_ENDED),
  );
  return messages.slice(ended + 1);
}

function resultsOf(messages: ModelMessage[]): string[] {
  return messages.flatMap((message) =>
    message.role !== 'tool'
      ? []
      : message.content.flatMap((part) => {
          if (part.type !== 'tool-result') return [];
          const { output } = part;
          if (output.type === 'text' || output.type === 'error-text') return output.value;
          return JSON.stringify(output, null, 2);
        }),
  );
}

/** A result that is one short sentence reads better without a frame. */
function shown(name: string, text: string): string {
  const sentence = name !== 'project_shell' && /^[A-Z][^\n]{0,200}\.$/.test(text);
  return sentence ? text : fenced(text);
}

function fenced(text: string): string {
  const longest = Math.max(2, ...(text.match(/`+/g) ?? []).map((run) => run.length));
  const fence = '`'.repeat(longest + 1);
  return `${fence}text\n${text.trimEnd()}\n${fence}`;
}

/** What another agent has answered: no instructions, whatever it says. */
function resultIn(work: ModelMessage[]): string | null {
  const text = textOf(work.find(({ role }) => role === 'user') ?? { role: 'user', content: '' });
  return text.startsWith(SUBAGENT_RESULT_HEADING) ? text.slice(SUBAGENT_RESULT_HEADING.length).trim() : null;
}

/** Follows plain instructions without a network: what tests and people without a key meet. */
export function createRehearsalModel(
  pause: (milliseconds: number, signal: AbortSignal) => Promise<void>,
): AgentModel {
  return {
    window: Number.POSITIVE_INFINITY,
    seesFiles: false,
    async *step({ messages, signal }: ModelRequest): AsyncGenerator<ModelOutput> {
      const work = currentWork(messages);
      const result = resultIn(work);
      const prompts = work.flatMap(typedTextsOf);
      const instructions = result === null ? prompts.flatMap(parseRehearsalInstructions) : [];
      const done = work.reduce((sum, message) => sum + toolCallsOf(message), 0);
      const next = instructions[done];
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

      const answer =
        result !== null
          ? `The other agent has answered, so I go on.\n\n${result}`
          : done === 0
            ? introductionFor(prompts.join('\n'))
            : instructions
                .map(
                  ({ name, says }, index) =>
                    `${says}\n\n${shown(name, resultsOf(work)[index] ?? '')}`,
                )
                .join('\n\n');
      const words = answer.match(/\s*\S+/g) ?? [];
      const together = Math.ceil(words.length / MOST_PIECES);
      for (let n = 0; n < words.length; n += together) {
        await pause(PAUSE_MS, signal);
        yield { type: 'text', text: words.slice(n, n + together).join('') };
      }
      yield { type: 'end', messages: [{ role: 'assistant', content: answer }] };
    },
  };
}
