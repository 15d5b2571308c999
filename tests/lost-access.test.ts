/*
 * Checks that a window which was offline while its user was removed from a project says so once it
 * is connected again. The user first accepts an invitation in the window; then its web sockets are
 * closed and new ones turned away, the membership is deleted and the service restarted. `isAsleep`
 * and `sockets` connect the routing of web sockets with these steps.
 */
import type { WebSocketRoute } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { prepareWindowPage, type WindowPage } from './window-page';

const DESK = 'desk-runtime';

let window: WindowPage;
beforeAll(async () => {
  window = await prepareWindowPage('collaborator');
});
afterAll(() => window.close());

it('whoever lost a project while his computer slept reads that it is gone', async () => {
  const { page, call } = window;
  /** Those of a computer that is awake. */
  const sockets = new Set<WebSocketRoute>();
  let isAsleep = false;
  await page.routeWebSocket(/connection\/websocket/, (socket) => {
    // Turns away attempts to reconnect, so the page hears nothing of the removal while it happens.
    if (isAsleep) return void socket.close();
    sockets.add(socket);
    socket.connectToServer();
  });

  const chat = await window.createProjectChat(DESK);
  const { project_id } = await call<{ project_id: string }>('GET', `/chat/conversations/${chat}`);
  const email = 'collaborator@vostrel.localhost';
  await call('POST', `/projects/${project_id}/members`, { email });
  await window.open();
  const invitation = page.getByRole('article', { name: 'Invitation to Shop' });
  await invitation.getByRole('button', { name: 'Accept' }).click();
  await page.getByRole('heading', { name: /build on Shop/ }).waitFor();

  // Has to be set before the sockets are closed, because the page may try to reconnect
  // immediately.
  isAsleep = true;
  for (const socket of sockets) await socket.close();
  const { members } = await call<{ members: { user_id: string; role: string }[] }>(
    'GET',
    `/projects/${project_id}/memberships`,
  );
  const guest = members.find(({ role }) => role === 'member');
  await call('DELETE', `/projects/${project_id}/members/${guest?.user_id}`);
  // What the channel still remembers would be told as if it had just happened.
  await window.restartService();
  isAsleep = false;
  await page.getByText('You no longer have access to Shop.').waitFor();
  expect(await page.getByRole('heading', { name: /build on Shop/ }).count()).toBe(0);
});
