/*
 * Checks that the sidebar and an opened chat follow changes that are made through the API while
 * the page is open. Each test prepares its own window, and some sign the page in as a collaborator
 * while `call` acts for the owner of the projects and chats. Where a test relies on realtime
 * events, it starts `waitForSubscription` before opening the window and awaits it before making
 * changes. `shows` then waits for the exact text to appear.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { Page, Route } from 'playwright-core';
import { afterEach, expect, it } from 'vitest';
import { findAccessibilityProblems } from './accessibility-problems';
import { loadClients } from './window-clients';
import { prepareWindowPage, type WindowPage } from './window-page';

let window: WindowPage;
const shows = (text: string) => window.page.getByText(text, { exact: true }).waitFor();

/**
 * Creates the chat and names it in a second request, so an open page may learn of the chat before
 * it learns of its title.
 */
async function createConversation(title: string, projectId?: string): Promise<string> {
  const { id } = await window.call<{ id: string }>('POST', '/chat/conversations', {
    project_id: projectId,
  });
  await rename(id, title);
  return id;
}

const rename = (id: string, title: string) =>
  window.call('PATCH', `/chat/conversations/${id}`, { title });

/**
 * Waits until the page has subscribed to the events of its user, for example about new chats. The page doesn't receive
 * events that were sent earlier.
 */
const waitForSubscription = (page: Page) =>
  new Promise<void>((resolve) => {
    // Playwright reports only sockets that are opened after this listener was added. So the
    // function has to be called before `window.open`, and its promise awaited afterwards.
    page.on('websocket', (socket) => {
      socket.on('framereceived', ({ payload }) => {
        if (String(payload).includes('"subscribe":')) resolve();
      });
    });
  });

afterEach(() => window.close());

it('projects and chats appear, change and disappear in the sidebar without reloading', async () => {
  window = await prepareWindowPage('collaborator');
  const { page, call } = window;
  const listening = waitForSubscription(page);
  await window.open();
  await shows('Create new Project');
  await listening;

  const { id: projectId } = await call<{ id: string }>('POST', '/projects', { name: 'Checkout' });
  const conversationId = await createConversation('Mend the totals', projectId);
  await call('POST', `/projects/${projectId}/members`, { email: 'collaborator@vostrel.localhost' });
  await loadClients(page);
  // Accepts the invitation from inside the page, because it has to come from the collaborator and
  // not from the owner for whom `call` acts.
  await page.evaluate(`(async () => {
    const [invitation] = await clients.cloudApi.listProjectInvitationNotifications();
    await clients.cloudApi.acceptProjectInvitation(invitation.invitation_id);
  })()`);
  await shows('Mend the totals');
  await rename(conversationId, 'Mend the taxes');
  await shows('Mend the taxes');
  await call('PATCH', `/projects/${projectId}`, { name: 'Till' });
  await shows('Till');
  await call('DELETE', `/projects/${projectId}`);
  // With its only project deleted, the collaborator sees the same prompt as at the start.
  await shows('Create new Project');
});

it("a chat's new title isn't overwritten by the delayed response to an earlier request", async () => {
  window = await prepareWindowPage();
  const { page } = window;
  const project = await window.call<{ id: string }>('POST', '/projects', { name: 'Checkout' });
  const id = await createConversation('The first title', project.id);
  const listening = waitForSubscription(page);
  await window.open();
  await shows('The first title');
  await listening;

  // `held` resolves once the page's request has been answered by the service, and `released` lets
  // that answer go on to the page.
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  let hold = () => {};
  const held = new Promise<void>((resolve) => {
    hold = resolve;
  });
  await page.route('**/chat/sidebar?*', async (route: Route) => {
    // Fetches the response before the test renames the chat, so that it contains the first title.
    // If it were fetched after `released`, it would already have the second title and the test
    // would prove nothing.
    const response = await route.fetch();
    hold();
    await released;
    await route.fulfill({ response });
  });
  // Creates a chat that the page doesn't know, which makes the page load the list again.
  await createConversation('Another one', project.id);
  await held;
  await rename(id, 'The second title');
  release();
  // This chat appears through the delayed response, so from here on the outdated title has reached
  // the page too.
  await shows('Another one');
  await shows('The second title');
  // Looks again after a moment, in case the outdated title replaces the new one with a delay.
  await delay(300);
  await shows('The second title');
});

it('a chat that was shared by a link can be opened, and the pages have no accessibility problem', async () => {
  window = await prepareWindowPage('collaborator');
  const { page, call } = window;
  // Turns off animations, because text has too little contrast while it fades in.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  const id = await createConversation('Plan the release');
  const { invite_url } = await call<{ invite_url: string }>(
    'POST',
    `/chat/conversations/${id}/share-link`,
  );
  const { pathname } = new URL(invite_url);
  await window.open(pathname);
  // The link alone gives no access. The page shows this message until the address is put on the
  // allowlist below, and then goes on without a reload.
  await page.getByRole('alert').getByText('This account cannot access this conversation').waitFor();
  expect(await findAccessibilityProblems(page)).toEqual([]);

  await call('POST', `/chat/conversations/${id}/invite-allowlist`, {
    emails: ['collaborator@vostrel.localhost'],
  });
  const card = page.getByRole('complementary', { name: 'Use an AI provider' });
  await card.waitFor();
  await page.getByRole('button', { name: 'Open conversation' }).click();
  // Moves the pointer away, because a tooltip would appear for the message field at this position.
  await page.mouse.move(0, 0);
  await page.waitForURL(`**/chat/${id}`);
  await page.getByRole('heading', { level: 1, name: 'Plan the release' }).waitFor();
  // The card has to be gone before the check, or the check would examine a page that is still
  // changing.
  await card.waitFor({ state: 'detached' });
  expect(await findAccessibilityProblems(page)).toEqual([]);
});
