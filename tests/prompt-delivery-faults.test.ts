import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { Fault } from '../local/cloud/injected-faults';
import { clickRetry } from './click-retry';
import { eventually, WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { showChat } from './sidebar-steps';
import { prepareWindowPage, type WindowPage } from './window-page';

const DESK = 'desk-runtime';
const COMMANDS = { method: 'POST', path: '/agents/conversation-actors/*/commands' };
const REVISION = { path: '/agents/conversation-actors/*/revision' };
const PROJECTION = { path: '/agents/conversation-actors/*/projection' };
const UNKNOWN =
  'Vostrel lost its connection while sending. Your message is saved. Try again to check whether it was sent.';

let window: WindowPage;
let page: Page;
let conversationId: string;
let runtime: Awaited<ReturnType<WindowPage['linkRuntime']>>;

const fault = (cause: Fault) => window.call('POST', '/test/faults', cause);
const clearFaults = () => window.call('DELETE', '/test/faults');

const held = () => window.heldPrompts(conversationId);
const field = () => page.getByRole('textbox', { name: 'Message' });
const prompts = () => page.locator('.chat-user-message').allInnerTexts();

const retry = () =>
  page.getByRole('region', { name: 'Conversation' }).getByRole('button', { name: 'Retry' });

const say = (text: string) => sendPrompt(page, text);

const begun = async () => (await runtime.next('turn.start')).command;
function fail(command_id: string) {
  const error = { code: 'provider_overloaded', message: 'Too busy.', retryable: true };
  const failed = { revision: 2, status: 'failed' as const, units: [], error, metadata: {} };
  const report = { conversation_id: conversationId, command_id, ...failed };
  runtime.send({ type: 'turn.report', report });
}

beforeEach(async () => {
  window = await prepareWindowPage();
  ({ page } = window);
  conversationId = await window.createProjectChat(DESK);
  runtime = await window.linkRuntime(DESK);
  await window.open(`/chat/${conversationId}`);
  await field().waitFor(WAIT);
});
afterEach(() => window.close());

it.each<[string, Fault]>([
  ['the response was lost', { kind: 'drop-after', ...COMMANDS }],
  ['the first attempt has failed', { kind: 'status', status: 503, times: 1, ...COMMANDS }],
])('a prompt is sent exactly once if %s', async (_, cause) => {
  await fault(cause);
  await say('Hello');
  await eventually(async () => expect(await held()).toEqual(['Hello']));
  await clearFaults();
  await say('And now?');
  await eventually(async () => expect(await held()).toEqual(['Hello', 'And now?']));
  expect(await page.getByText('Vostrel lost its connection').count()).toBe(0);
});

it('a prompt that fails twice waits for the user, and "Retry" sends it once', async () => {
  await fault({ kind: 'drop-before', ...COMMANDS });
  await say('Hello');
  await page.getByText(UNKNOWN).waitFor(WAIT);
  expect(await held()).toEqual([]);
  await clearFaults();
  // Reloads the page. The unsent prompt must still be there.
  await page.reload();
  await retry().dblclick(WAIT);
  await eventually(async () => expect(await held()).toEqual(['Hello']));
  await page.getByText(UNKNOWN).waitFor({ ...WAIT, state: 'detached' });
  await eventually(async () => expect(await prompts()).toEqual(['Hello']));
});

it('retrying a prompt whose response was lost does not send it twice', async () => {
  await fault({ kind: 'drop-after', ...COMMANDS });
  await fault({ kind: 'skip-frame', channel: `chat:conversation:${conversationId}`, times: 99 });
  // Delays the cloud service's response until after the window's timeout.
  await fault({ kind: 'late', milliseconds: 6000, ...REVISION });
  await fault({ kind: 'status', status: 503, ...PROJECTION });
  await say('Hello');
  // Tries to send another prompt. The window must keep it in the message field until the result of the first one is
  // known.
  await say('And now?');
  expect(await field().innerText()).toBe('And now?');
  await field().fill('');
  await page.getByText(UNKNOWN).waitFor(WAIT);
  await clearFaults();
  await clickRetry(retry());
  await page.getByText(UNKNOWN).waitFor({ ...WAIT, state: 'detached' });
  expect(await held()).toEqual(['Hello']);
});

it("a prompt that can't be accepted shows the reason, and can be edited again", async () => {
  const body = { detail: { code: 'unsupported_model', message: 'No.' } };
  await fault({ kind: 'status', status: 422, body, ...COMMANDS });
  await say('Hello');
  await page.getByText('The selected model cannot accept this prompt.').waitFor(WAIT);
  expect(await retry().count()).toBe(0);
  await page.getByRole('button', { name: 'Edit', exact: true }).click(WAIT);
  await eventually(async () => expect(await field().innerText()).toBe('Hello'));
  expect(await prompts()).toEqual([]);
  await page.reload();
  await eventually(async () => expect(await field().innerText()).toBe('Hello'));
  expect(await prompts()).toEqual([]);
});

it('a prompt that is stopped before it has arrived returns to the message field, and never runs', async () => {
  let letThrough = () => {};
  const wayIsFree = new Promise<void>((resolve) => (letThrough = resolve));
  const arrivals: number[] = [];
  await page.route('**/conversation-actors/*/commands', async (route) => {
    if (route.request().postDataJSON().command.kind !== 'send') return route.continue();
    await wayIsFree;
    const response = await route.fetch();
    arrivals.push(response.status());
    await route.fulfill({ response }).catch(() => {});
  });
  await say('Hello');
  await page.getByRole('button', { name: 'Stop generating' }).click(WAIT);
  await eventually(async () => expect(await field().innerText()).toBe('Hello'));
  expect(await prompts()).toEqual([]);
  letThrough();
  await eventually(() => expect(arrivals).toEqual([409]));
  await say('And now?');
  await eventually(async () => expect(await prompts()).toEqual(['And now?']));
  expect(await held()).toEqual(['And now?']);
});

it("a prompt that waits to be sent is still sent after the user has switched chats, and doesn't change a new draft", async () => {
  let letThrough = () => {};
  const wayIsFree = new Promise<void>((resolve) => (letThrough = resolve));
  await page.route('**/conversation-actors/*/commands', async (route) => {
    await wayIsFree;
    await route.continue();
  });
  const shows = (text: string) =>
    eventually(async () => expect(await field().textContent()).toBe(text));
  await say('Build the shop');
  await shows('');
  await field().pressSequentially('and make it blue');
  await field().press('Enter');
  await showChat(page, await window.createProjectChat(DESK));
  await showChat(page, conversationId);
  await shows('');
  await field().pressSequentially('Something else');
  letThrough();
  await eventually(async () =>
    expect(await held()).toEqual(['Build the shop', 'and make it blue']),
  );
  await shows('Something else');
});

it('retrying a failed turn sends only its prompt and its steering messages again', async () => {
  await say('Delete the old tests');
  runtime.report(conversationId, (await begun()).command_id, 1, 'completed', 'Done.');
  await page.getByText('Done.').waitFor(WAIT);
  await say('Build the shop');
  const { command_id } = await begun();
  runtime.report(conversationId, command_id, 1, 'streaming', 'On it');
  await page.getByText('On it').waitFor(WAIT);
  await sendPrompt(page, 'and make it blue', 'Control+Enter');
  const { command: steering } = await runtime.next('turn.steer');
  const steered = { command_id, steering_command_id: steering.command_id };
  runtime.send({ type: 'turn.steered', conversation_id: conversationId, ...steered });
  fail(command_id);
  await retry().click(WAIT);
  expect((await begun()).content).toBe('Build the shop\n\nand make it blue');
  const shown = ['Delete the old tests', 'Build the shop', 'and make it blue'];
  await eventually(async () => expect(await prompts()).toEqual(shown));
  await page.reload();
  await eventually(async () => expect(await prompts()).toEqual(shown));
});

it('retrying a turn that received the result of a subagent sends that result again', async () => {
  await say('Tidy up');
  const { command_id } = await begun();
  await window.call('POST', `/agents/conversations/${conversationId}/delegations`, {
    id: 'run',
    title: 'Find drafts',
    task: 'Search',
    request_turn_id: command_id,
    asked_by_command_id: command_id,
  });
  const work = await begun();
  runtime.report(work.conversation_id, work.command_id, 1, 'completed', 'In zoo.ts');
  runtime.report(conversationId, command_id, 1, 'completed', 'They work on it.');
  const result = await begun();
  fail(result.command_id);
  await retry().click(WAIT);
  const { content, metadata } = await begun();
  expect(content).toBe('In zoo.ts');
  expect(metadata).toMatchObject(result.metadata);
  expect(metadata).toMatchObject({ retry_of_command_id: result.command_id });
  await retry().waitFor({ ...WAIT, state: 'detached' });
  expect(await prompts()).toEqual(['Tidy up']);
  expect(await page.getByText('became inconsistent').count()).toBe(0);
});
