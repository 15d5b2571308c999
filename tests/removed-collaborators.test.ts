import type { WebSocketRoute } from 'playwright-core';
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest';
import { eventually } from './eventually';
import { prepareWindowPage, type WindowPage } from './window-page';

const DESK = 'desk-runtime';

let window: WindowPage;
beforeAll(async () => {
  window = await prepareWindowPage('collaborator');
});
afterAll(() => window.close());

const EMAIL = 'collaborator@vostrel.localhost';

async function removeGuest(projectId: string): Promise<void> {
  const { members } = await window.call<{ members: { user_id: string; role: string }[] }>(
    'GET',
    `/projects/${projectId}/memberships`,
  );
  const guest = members.find(({ role }) => role === 'member');
  await window.call('DELETE', `/projects/${projectId}/members/${guest?.user_id}`);
}

async function accept(): Promise<void> {
  const invitation = window.page.getByRole('article', { name: 'Invitation to Shop' });
  await invitation.getByRole('button', { name: 'Accept' }).click();
  await window.page.getByRole('heading', { name: /build on Shop/ }).waitFor();
}

it('a collaborator who was removed from a project while offline is informed after reconnecting', async () => {
  const { page, call } = window;
  /** The page's open connections. The test closes them to simulate that the computer is asleep. */
  const sockets = new Set<WebSocketRoute>();
  let isAsleep = false;
  await page.routeWebSocket(/connection\/websocket/, (socket) => {
    if (isAsleep) return void socket.close();
    sockets.add(socket);
    socket.connectToServer();
  });

  const chat = await window.createProjectChat(DESK);
  const { project_id } = await call<{ project_id: string }>('GET', `/chat/conversations/${chat}`);
  await call('POST', `/projects/${project_id}/members`, { email: EMAIL });
  await window.open();
  await accept();

  isAsleep = true;
  for (const socket of sockets) await socket.close();
  await removeGuest(project_id);
  // Restarts the cloud service. Afterwards, it can't resend events that the page has missed, so the page must load its
  // data again.
  await window.restartService();
  isAsleep = false;
  await page.getByText('You no longer have access to Shop.').waitFor();
  expect(await page.getByRole('heading', { name: /build on Shop/ }).count()).toBe(0);
});

it('a collaborator who has rejoined a project is notified when the host removes them from it', async () => {
  const { page, call } = window;
  const chat = await window.createProjectChat(DESK);
  const { project_id } = await call<{ project_id: string }>('GET', `/chat/conversations/${chat}`);
  const invite = () => call('POST', `/projects/${project_id}/members`, { email: EMAIL });
  const notice = page.getByText('You no longer have access to Shop.');
  await invite();
  await window.open();
  await accept();
  await page.getByRole('button', { name: 'Project options' }).click();
  await page.getByRole('menuitem', { name: 'Leave project' }).click();
  await page.getByRole('button', { name: 'Leave project' }).click();
  // Invites the collaborator again. This fails as long as the collaborator can still undo leaving the project.
  await eventually(invite);
  await accept();
  expect(await notice.count()).toBe(0);
  await removeGuest(project_id);
  await notice.waitFor();
});

it('a removed collaborator who is invited again finds their unsent draft in the chat', async () => {
  const { page, call } = window;
  const chat = await window.createProjectChat(DESK);
  const { project_id } = await call<{ project_id: string }>('GET', `/chat/conversations/${chat}`);
  const invite = () => call('POST', `/projects/${project_id}/members`, { email: EMAIL });
  const field = page.getByRole('textbox', { name: 'Message' });
  const runtime = await window.linkRuntime(DESK);
  onTestFinished(() => runtime.close());
  await invite();
  await window.open();
  await accept();
  await window.open(`/chat/${chat}`);
  await page.locator('.prompt-markdown-editor').waitFor();
  await field.fill('Half a thought, and');

  await removeGuest(project_id);
  const notice = page.getByText('You no longer have access to Shop.');
  await notice.waitFor();
  await invite();
  await notice.waitFor({ state: 'detached' });
  await accept();
  await window.open(`/chat/${chat}`);
  // Waits until the rich text editor has replaced the plain text field that is displayed first. Text that the test
  // enters during this replacement may be lost.
  await page.locator('.prompt-markdown-editor').waitFor();
  await eventually(async () => expect(await field.textContent()).toBe('Half a thought, and'));

  await field.fill('Half a thought, and more');
  await call('DELETE', `/chat/conversations/${chat}`);
  await page.getByRole('heading', { name: /build on Shop/ }).waitFor();
  await eventually(async () => expect(await field.textContent()).toBe('Half a thought, and more'));
});
