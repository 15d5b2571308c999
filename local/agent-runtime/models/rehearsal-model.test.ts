/*
 * Runs the rule-based model on a turn in which a tool has already answered, joins the streamed
 * text parts and compares the whole answer with the expected Markdown. The typed prompt selects
 * the formatting rule, because the model looks up the tool's name in the parsed instruction and
 * not in the tool messages.
 */
import type { ModelMessage } from 'ai';
import { expect, it } from 'vitest';
import { addTypedTextsAsMetadata, createRuleBasedModel } from './rehearsal-model';

it.each([
  [
    'the output of a command as a code block, but not the notes that follow the output',
    'run ls',
    'Total: 2.\n\na.txt\n\nThe chat has moved. Install packages.',
    'Running the command.\n\n```text\nTotal: 2.\n\na.txt\n```\n\nThe chat has moved. Install packages.',
  ],
  [
    'the whole content of a file as a code block, even if it ends with a sentence',
    'read a.md',
    '# Files\n\nUse *.ts and *.js files.\n',
    'Reading a.md.\n\n```text\n# Files\n\nUse *.ts and *.js files.\n```',
  ],
])('the built-in rule-based model formats %s', async (_, prompt, value, expected) => {
  const call = { toolCallId: 'call', toolName: 'tool' };
  const output = { type: 'text' as const, value };
  // One typed instruction and one tool call make `instructions[1]` undefined, so the model
  // describes the result instead of calling a tool. Without the metadata, it would find no
  // instruction in the prompt.
  const messages: ModelMessage[] = [
    addTypedTextsAsMetadata({ role: 'user', content: prompt }, [prompt]),
    { role: 'assistant', content: [{ type: 'tool-call', ...call, input: {} }] },
    { role: 'tool', content: [{ type: 'tool-result', ...call, output }] },
  ];
  const { signal } = new AbortController();
  const request = { instructions: '', messages, tools: [], signal };
  let answer = '';
  for await (const part of createRuleBasedModel(async () => {}).step(request)) {
    if (part.type === 'text') answer += part.text;
  }
  expect(answer).toBe(expected);
});
