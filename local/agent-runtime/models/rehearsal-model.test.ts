import type { ModelMessage } from 'ai';
import { expect, it } from 'vitest';
import { addTypedTextsAsMetadata, createRuleBasedModel } from './rehearsal-model';

it('the built-in rule-based model formats the output of a command as a code block, but not the notes that follow the output', async () => {
  const call = { toolCallId: 'call', toolName: 'project_shell' };
  const output = {
    type: 'text' as const,
    value: 'Total: 2.\n\na.txt\n\nThe chat has moved. Install packages.',
  };
  const messages: ModelMessage[] = [
    addTypedTextsAsMetadata({ role: 'user', content: 'run ls' }, ['run ls']),
    { role: 'assistant', content: [{ type: 'tool-call', ...call, input: {} }] },
    { role: 'tool', content: [{ type: 'tool-result', ...call, output }] },
  ];
  const { signal } = new AbortController();
  const request = { instructions: '', messages, tools: [], signal };
  let answer = '';
  for await (const part of createRuleBasedModel(async () => {}).step(request)) {
    if (part.type === 'text') answer += part.text;
  }
  expect(answer).toBe(
    'Running the command.\n\n```text\nTotal: 2.\n\na.txt\n```\n\nThe chat has moved. Install packages.',
  );
});
