/*
 * Fills a real conversation memory in a temporary folder with long turns, compacts it, and checks
 * what the model would still be told. A simulated model records each request for a summary, and a
 * callback records the token count after each compaction. The tests read these records together
 * with the memory's messages, so they can tell whether anything was compacted, whether the model
 * was needed for it, and which texts survived. All of this state is created anew for each test.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { AgentModel } from '../../models/model';
import { ProviderFailure } from '../../models/provider-failure';
import { ContextCompactor } from './context-compactor';
import { ConversationMemory } from './conversation-memory';

/**
 * Small enough, in tokens, that a few turns of several thousand characters exceed it.
 */
const WINDOW = 10_000;

let folder: string;
let memory: ConversationMemory;
let asked: string[];
/**
 * Stays empty as long as nothing had to be compacted, which is how the tests recognize an
 * untouched conversation.
 */
let compacted: number[];
/** The simulated provider refuses to summarize conversations that contain this text. */
let refused = '';

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'memory-'));
  memory = await ConversationMemory.open({ folder, redact: (text) => text, log: () => {} }, 'c1');
  asked = [];
  compacted = [];
  refused = '';
});
afterEach(async () => {
  await memory.close();
  await rm(folder, { recursive: true, force: true });
});

const model: AgentModel = {
  window: WINDOW,
  seesFiles: false,
  async *step({ messages }) {
    // Recorded before a possible refusal, so refused requests also count towards the number in the
    // next summary's text.
    asked.push(JSON.stringify(messages));
    if (refused && asked.at(-1)?.includes(refused)) throw new ProviderFailure('filtered');
    yield { type: 'text', text: `Summary ${asked.length}.` };
  },
};

/**
 * Makes a new compactor over the same memory, so nothing carries over between calls except what
 * the memory holds. `turnId` decides which turn counts as the current one.
 */
function roomFor(turnId: string, window = WINDOW): ContextCompactor {
  return new ContextCompactor({
    memory,
    model: { ...model, window },
    turnId,
    overhead: 'instructions',
    signal: new AbortController().signal,
    onCompacted: (tokens) => compacted.push(tokens),
  });
}

/**
 * Adds a turn with one tool call. `textLength` is the length of the model's text, and `resultLength` that of the call's
 * result.
 */
async function addTurn(id: string, textLength: number, resultLength: number): Promise<void> {
  // Only turn "a" mentions a branch, so a test can tell whether the checkout state of a summarized
  // prompt is still remembered.
  const checkout = { ...(id === 'a' && { Branch: 'cart' }), Commit: id };
  const message = { role: 'user' as const, content: `Prompt ${id}.` };
  await memory.addPrompt({ command_id: id, message, checkout });
  const call = { type: 'tool-call' as const, toolCallId: id, toolName: 'read_file', input: {} };
  const text = { type: 'text' as const, text: `Text ${id} ${'t'.repeat(textLength)}` };
  await memory.add({ type: 'said', messages: [{ role: 'assistant', content: [text, call] }] });
  const output = { type: 'text' as const, value: `Result ${id} ${'r'.repeat(resultLength)}` };
  const result = { type: 'tool-result' as const, toolCallId: id, toolName: 'read_file', output };
  await memory.add({ type: 'result', result });
}

/**
 * JSON escapes line breaks, so the text is a single line and `.*` in the patterns below can span
 * several messages.
 */
const told = () => JSON.stringify(memory.messages());

it('a conversation stays unchanged as long as it fits into the context window', async () => {
  await addTurn('a', 100, 20_000);
  await roomFor('a').compactIfNeeded();
  expect(compacted).toEqual([]);
  expect(told()).toContain('Result a');
});

it('the length of a conversation is calculated from the token count that the provider returned last', async () => {
  await addTurn('a', 100, 29_000);
  const messages = [{ role: 'assistant' as const, content: 'Done.' }];
  // The reported 6,000 tokens cover everything up to this message, so the 29,000 characters of the
  // tool result are no longer estimated.
  await memory.add({ type: 'said', messages, tokens: 6_000 });
  await memory.addPrompt({ command_id: 'b', message: { role: 'user', content: 'Thanks' } });
  await roomFor('b').compactIfNeeded();
  expect(compacted).toEqual([]);
});

it('a conversation is limited to 250,000 tokens even if the model accepts a million', async () => {
  for (const id of ['a', 'b', 'c']) await addTurn(id, 100, 300_000);
  const messages = [{ role: 'assistant' as const, content: 'Done.' }];
  // The two counts lie just below and just above the limit of 250,000, while the window of a
  // million would have room for both.
  await memory.add({ type: 'said', messages, tokens: 249_000 });
  await roomFor('c', 1_000_000).compactIfNeeded();
  expect(compacted).toEqual([]);
  await memory.add({ type: 'said', messages, tokens: 251_000 });
  await roomFor('c', 1_000_000).compactIfNeeded();
  expect(compacted[0]).toBeLessThan(200_000);
});

it('if a conversation is too long, the oldest tool results that the model has already read are removed first', async () => {
  for (const id of ['a', 'b', 'c', 'd']) await addTurn(id, 100, 7_000);
  await roomFor('d').compactIfNeeded();
  // Removing results needs no summary, so the model must not have been asked.
  expect(asked).toEqual([]);
  expect(['a', 'b', 'c', 'd'].filter((id) => told().includes(`Result ${id}`))).toEqual(['c', 'd']);
  expect(told()).toContain('Call the tool again');
  expect(compacted[0]).toBeLessThan(0.8 * WINDOW);
  // Opens the stored conversation a second time, because a compaction that changed only the memory
  // in this process would be lost after a restart.
  const store = { folder, redact: (text: string) => text, log: () => {} };
  expect(JSON.stringify((await ConversationMemory.open(store, 'c1')).messages())).toBe(told());
});

it('if removing tool results is not enough, older turns are summarized, but the prompts of the current turn are kept', async () => {
  // The results have about 10 characters and the texts 6,000, so removing results frees almost
  // nothing and a summary is needed.
  for (const id of ['a', 'b', 'c', 'd', 'e']) await addTurn(id, 6_000, 10);
  // Turn "d" is the current one although "e" was added after it. This is like a prompt that
  // arrives while a turn is running, so both prompts must survive.
  await roomFor('d').compactIfNeeded();
  expect(asked.join()).toMatch(/Text a.*Text b/);
  expect(
    memory
      .messages()
      .map(({ role }) => role)
      .join(' '),
  ).toBe('user user user assistant tool');
  // In order, the messages are the summary, the prompts "d" and "e", and then the last text with
  // its tool call and result.
  expect(told()).toMatch(/Summary \d\..*Prompt d\..*Prompt e\..*Text e/);
  expect(compacted[0]).toBeLessThan(WINDOW / 2);
  // The branch came with the prompt of "a", which is now part of the summary, so only the commit
  // of the latest prompt is left.
  expect(memory.checkout).toEqual({ Commit: 'e' });
  // Adds a turn that the summary already covers. It must not appear in the conversation again.
  await memory.addMissingTurns([{ command_id: 'a', prompt: 'Prompt a.', answer: '' }]);
  expect(told()).not.toContain('Prompt a.');
});

it('the last plan is kept word for word, no matter how often the rest of the conversation is summarized', async () => {
  const steps = Array.from({ length: 20 }, (_, n) => ({
    content: `Step ${n + 1} ${'of the plan '.repeat(5)}`,
    status: 'pending',
  }));
  const call = { type: 'tool-call' as const, toolCallId: 'p', toolName: 'update_plan' };
  const messages = [{ role: 'assistant' as const, content: [{ ...call, input: { steps } }] }];
  await memory.addPrompt({ command_id: 'a', message: { role: 'user', content: 'Prompt a.' } });
  await memory.add({ type: 'said', messages });
  for (const id of ['b', 'c']) {
    // Each round adds 27,000 characters, so the second one has to compact a conversation that
    // already contains a summary and the kept plan.
    for (const part of [1, 2, 3]) await addTurn(`${id}${part}`, 9_000, 10);
    await roomFor(`${id}3`).compactIfNeeded();
    expect(asked.length).toBeGreaterThan(0);
    // In a string, `includes` looks for the plan's JSON as a part of the text. In an array, it
    // compares whole elements, so the original tool call doesn't match. One match therefore means
    // that the plan was carried over as text exactly once.
    const plans = memory
      .messages()
      .filter(({ content }) => content.includes?.(JSON.stringify({ steps }) as never));
    expect(plans).toHaveLength(1);
  }
});

it('compacting a conversation leaves out texts that the AI provider refuses to summarize', async () => {
  // The model rejects each request that contains this text, so compaction can succeed only by
  // going on without it.
  refused = 'Text a';
  for (const id of ['a', 'b', 'c', 'd', 'e']) await addTurn(id, 6_000, 10);
  await roomFor('e').compactIfNeeded();
  expect(told()).not.toContain('Text a');
  expect(compacted[0]).toBeLessThan(WINDOW / 2);
});

it('the summary of a conversation includes turns that ran on another computer', async () => {
  const ids = ['a', 'b', 'c', 'd', 'e'];
  const answer = 'w'.repeat(6_000);
  // These turns have only a prompt and an answer, so there are no tool results to remove and the
  // 30,000 characters of answers must be summarized.
  await memory.addMissingTurns(
    ids.map((id) => ({ command_id: id, prompt: `Prompt ${id}.`, answer })),
  );
  await memory.addPrompt({ command_id: 'f', message: { role: 'user', content: 'Prompt f.' } });
  await roomFor('f').compactIfNeeded();
  expect(compacted[0]).toBeLessThan(WINDOW / 2);
  // "Prompt e." has to follow the summary, so the latest of the added turns keeps its own prompt.
  expect(told()).toMatch(/Summary \d\..*Prompt e\..*Prompt f\./);
});

it('new tool results are left out if the prompt alone fills the context window', async () => {
  // The prompt has 40,000 characters for a window of 10,000 tokens, and it can't be shortened by
  // removing results.
  const message = { role: 'user' as const, content: 'p'.repeat(4 * WINDOW) };
  await memory.addPrompt({ command_id: 'a', message });
  await addTurn('a', 100, 50_000);
  await roomFor('a').compactIfNeeded();
  expect(told().includes('rrr')).toBe(false);
});

it('new tool results that are larger than the context window are shortened', async () => {
  // The model hasn't answered since this result arrived, so the result is cut instead of being
  // removed as already read.
  await addTurn('a', 100, 90_000);
  await roomFor('a').compactIfNeeded();
  expect(told()).toContain('characters omitted');
  expect(compacted[0]).toBeLessThan(0.8 * WINDOW);
});
