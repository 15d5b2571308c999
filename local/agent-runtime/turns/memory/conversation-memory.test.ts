/*
 * Runs the conversation record against real files in a fresh temporary folder for each test. Small
 * builders make prompts, model messages and tool results, and a shared scenario adds them to a
 * record. Opening the same conversation a second time stands for a restart, because the new object
 * knows only what it can parse from the file. The checks then look mainly at the messages built
 * for the model, so they cover writing, parsing and conversion together.
 */
import { mkdtemp, readdir, readFile, rm, stat, truncate } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AssistantModelMessage, ModelMessage, ToolResultPart } from 'ai';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { ConversationMemory, type MemoryStore } from './conversation-memory';

let store: MemoryStore;
const logged: string[] = [];

beforeEach(async () => {
  store = {
    folder: await mkdtemp(join(tmpdir(), 'memory-')),
    // Only the text for the file passes through this function. The entries in memory keep the
    // original, so a test sees the replacement only after opening the record again.
    redact: (text) => text.replaceAll('a-secret', '[redacted]'),
    log: (message) => logged.push(message),
  };
});
afterEach(async () => {
  // Closes the files before their folder is removed. `splice(0)` also empties the list, so the
  // next test doesn't close these records again.
  await Promise.all(opened.splice(0).map((memory) => memory.close()));
  await rm(store.folder, { recursive: true, force: true });
});

const opened: ConversationMemory[] = [];
async function open(memoryStore = store): Promise<ConversationMemory> {
  // The ID is the same in every call, so all records of one store share a file. Its slashes and
  // dots can't lead out of the folder, because the file name is a hash of the ID.
  const memory = await ConversationMemory.open(memoryStore, '../any/id');
  opened.push(memory);
  return memory;
}
const prompt = (content: string) => ({ role: 'user' as const, content });
/**
 * Without IDs, the message has no tool calls and therefore counts as a final answer.
 */
const says = (text: string, ...ids: string[]): AssistantModelMessage => ({
  role: 'assistant',
  content: [
    { type: 'text', text },
    ...ids.map((toolCallId) => ({
      type: 'tool-call' as const,
      toolCallId,
      toolName: 'read_file',
      input: { file_path: toolCallId },
    })),
  ],
});
const result = (toolCallId: string, value: string): ToolResultPart => ({
  type: 'tool-result',
  toolCallId,
  toolName: 'read_file',
  output: { type: 'text', value },
});

/**
 * Adds two steps that contain tool calls, and an answer. Both steps contain a call with the ID "a", because some
 * providers reuse IDs.
 */
async function addTwoSteps(memory: ConversationMemory): Promise<void> {
  await memory.addPrompt({ command_id: 'm1', message: prompt('Compare them') });
  await memory.add({ type: 'said', messages: [says('I read.', 'a', 'b')] });
  // The result of "b" arrives before that of "a", although "a" was called first.
  await memory.add({ type: 'result', result: result('b', 'two\nlines') });
  await memory.add({ type: 'result', result: result('a', 'a-secret') });
  await memory.add({ type: 'said', messages: [says('Once more.', 'a')] });
  await memory.add({ type: 'result', result: result('a', 'three') });
  await memory.add({ type: 'said', messages: [says('They differ.')] });
}

/**
 * Returns one inner array for each tool message, so that a result assigned to the wrong step is
 * noticed.
 */
function resultsIn(messages: ModelMessage[]): string[][] {
  return messages.flatMap((message) =>
    message.role === 'tool'
      ? [
          message.content.map((part) =>
            part.type === 'tool-result' ? `${part.toolCallId} ${JSON.stringify(part.output)}` : '',
          ),
        ]
      : [],
  );
}

it('after a restart, the record of a conversation contains every step, with the tool results in the order of their calls', async () => {
  const memory = await open();
  await addTwoSteps(memory);
  await memory.close();
  const messages = (await open()).messages();
  // Seven entries become six messages, because the two results of the first step share one tool
  // message.
  expect(messages.map(({ role }) => role).join(' ')).toBe(
    'user assistant tool assistant tool assistant',
  );
  expect(resultsIn(messages)).toEqual([
    ['a {"type":"text","value":"[redacted]"}', 'b {"type":"text","value":"two\\nlines"}'],
    ['a {"type":"text","value":"three"}'],
  ]);
  const [name = ''] = await readdir(store.folder);
  expect((await stat(join(store.folder, name))).mode & 0o777).toBe(0o600);
});

it('the record of a conversation can be read and continued after its file was cut off at any position', async () => {
  await addTwoSteps(await open());
  const path = join(store.folder, (await readdir(store.folder))[0] ?? '');
  const whole = await readFile(path);
  // Each round cuts off the remark added in the round before and seven more bytes of the original.
  for (let length = whole.length; length >= 0; length -= 7) {
    await truncate(path, length);
    const cut = await open();
    const calls = cut
      .messages()
      .flatMap(({ role, content }) =>
        role === 'assistant' && typeof content !== 'string'
          ? [content.filter(({ type }) => type === 'tool-call').length]
          : [],
      );
    // Counts the results after each message with calls. Each call must have exactly one result, because providers
    // refuse anything else.
    const answered = resultsIn(cut.messages()).map((results) => results.length);
    // A message without calls gets no tool message. For the whole file, the calls are 2, 1 and 0,
    // and the results 2 and 1.
    expect(answered).toEqual(calls.filter((count) => count > 0));
    await cut.add({ type: 'remark', text: 'after the cut' });
    // The remark starts with a line break, so it stays readable even after half a line.
    expect((await open()).messages().at(-1)).toEqual(prompt('after the cut'));
  }
});

it('addPrompt returns the stored answer if a prompt that was already answered is submitted again', async () => {
  const begun = await open();
  expect(await begun.addPrompt({ command_id: 'm1', message: prompt('Compare them') })).toBeNull();
  await begun.add({ type: 'said', messages: [says('I read.', 'a')] });
  const after = await open();
  // The prompt is known, but the last entry still has an open call, so there is no answer to
  // return.
  expect(await after.addPrompt({ command_id: 'm1', message: prompt('Compare them') })).toBeNull();
  expect(resultsIn(after.messages()).flat().join()).toContain('interrupted');
  await after.add({ type: 'said', messages: [says('They differ.')] });
  const last = await open();
  expect(await last.addPrompt({ command_id: 'm1', message: prompt('Compare them') })).toBe(
    'They differ.',
  );
  expect(last.messages().filter(({ role }) => role === 'user')).toHaveLength(1);
});

it('addMissingTurns adds only turns that the conversation’s history does not contain yet', async () => {
  const memory = await open();
  const earlier = { command_id: 'm0', prompt: 'Hello', answer: 'Good day' };
  await memory.addMissingTurns([earlier]);
  await addTwoSteps(memory);
  const elsewhere = { command_id: 'm2', prompt: 'And now?', answer: '' };
  const seen = { command_id: 'm1', prompt: 'Compare them', answer: 'They differ.' };
  await memory.addMissingTurns([earlier, seen, elsewhere]);
  // Adds nothing, because "m1" is already in the record and "new" would land after it.
  await memory.addMissingTurns([{ command_id: 'new', prompt: 'New', answer: '' }], 'm1');
  const users = memory.messages().filter(({ role }) => role === 'user');
  expect(users.map(({ content }) => content)).toEqual(['Hello', 'Compare them', 'And now?']);
});

it('a conversation continues if the disk cannot be written to, and the error is logged', async () => {
  // A folder can't be created below a file, so each write fails. The entries are added to memory
  // first and remain there.
  const memory = await open({ ...store, folder: join(import.meta.filename, 'below-a-file') });
  await addTwoSteps(memory);
  expect(memory.messages()).toHaveLength(6);
  expect(logged.join()).toContain('memory not written');
});
