/*
 * Checks what a collaborator sees and can do when the host's runtime disconnects from a shared
 * chat and later comes back. Each test starts with a new conversation, a linked runtime and a page
 * whose clock the test controls, so the regular check for the host happens by moving that clock
 * forward. Scripts in the page send messages and read the obstacles, while `heldPrompts` shows
 * which messages were really accepted.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import { eventually } from './eventually';
import { loadClients } from './window-clients';
import { prepareWindowPage, type WindowPage } from './window-page';

const DESK = 'desk-runtime';
/** The interval at which the page checks whether the host is available again. */
const POLL_MS = 15_000;

let window: WindowPage;
let runtime: Awaited<ReturnType<WindowPage['linkRuntime']>>;
let conversationId: string;

const run = <Result>(script: string) => window.page.evaluate<Result>(script);
/**
 * Turns a failure into its text instead of throwing, so a test can compare both outcomes. The text
 * is placed between single quotes in the script and therefore can't contain one.
 */
const send = (text: string) => run(`clients.shown.send('${text}').then(() => 'sent', String)`);
const obstacles = () => run('clients.shown.obstacles');

const prompts = () => window.heldPrompts(conversationId);

beforeEach(async () => {
  window = await prepareWindowPage('collaborator');
  const { page, call } = window;
  ({ id: conversationId } = await call<{ id: string }>('POST', '/chat/conversations', {}));
  await call('POST', `/chat/conversations/${conversationId}/invite-allowlist`, {
    emails: ['collaborator@vostrel.localhost'],
  });
  runtime = await window.linkRuntime(DESK);
  // The clock has to be replaced before the page opens, so that timers which the page starts while
  // loading already follow it.
  await page.clock.install();
  await window.open();
  await loadClients(page);
  await run(`clients.openChat('${conversationId}')`);
});
afterEach(async () => {
  runtime.close();
  await window.close();
});

it('if the host’s computer is offline, a collaborator is told to ask the host to open the application', async () => {
  const { page } = window;
  const { clock } = page;
  await eventually(async () => expect(await obstacles()).toEqual([]));
  expect(await send('Hello')).toBe('sent');

  runtime.close();
  await clock.fastForward(POLL_MS);
  await eventually(async () =>
    expect(await obstacles()).toMatchObject([
      {
        stops: 'typing',
        says: 'The host running this chat is offline. Ask its owner to open Vostrel.',
        wayOn: 'refresh_host',
      },
    ]),
  );
  expect(await send('Anybody there?')).toContain('This chat is not ready to receive messages.');
  // The refused message must not have been kept for later either.
  expect(await prompts()).toEqual(['Hello']);

  runtime = await window.linkRuntime(DESK);
  const chatRequests = `**/chat/conversations/${conversationId}`;
  // Playwright asks the route that was added last first. The second route lets one request through
  // and then expires; after that, the first one leaves every further request unanswered. The chat
  // must therefore become usable again with a single successful request.
  await page.route(chatRequests, () => {});
  await page.route(chatRequests, (route) => route.continue(), { times: 1 });
  await clock.fastForward(POLL_MS);
  await eventually(async () => expect(await obstacles()).toEqual([]));
  await page.unrouteAll();
  expect(await send('Welcome back')).toBe('sent');
  expect(await prompts()).toEqual(['Hello', 'Welcome back']);
});
