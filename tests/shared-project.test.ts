import { readdir } from 'node:fs/promises';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { TestApplication } from './application-fixture';
import { WAIT } from './eventually';
import { signIn } from './signed-in-window';
import { WorkingApplication } from './working-application';

/** Presses Enter instead of clicking, to test that everything can be done without a mouse. */
const press = (page: Page, role: 'button' | 'menuitem', name: string | RegExp) =>
  page.getByRole(role, { name, exact: true }).press('Enter', WAIT);
const choose = async (page: Page, action: string) => {
  await press(page, 'button', 'Project options');
  await press(page, 'menuitem', action);
};
const landing = (page: Page) => page.getByRole('main', { name: 'Get started with Vostrel' });

it("sharing, leaving and removing a project doesn't change its files", async () => {
  const host = await WorkingApplication.start(makeRepository);
  onTestFinished(() => host.stop());
  const { cloud, page, project } = host;
  const files = await readdir(project);
  const guest = await TestApplication.start(cloud.address);
  onTestFinished(() => guest.remove());
  await host.newChat();

  await choose(page, 'Share');
  const addresses = page.getByRole('textbox', { name: 'Email addresses' });
  await addresses.fill('collaborator@vostrel.localhost');
  await addresses.press('Enter');
  await addresses.press('Enter');
  await page.getByText('Invited · awaiting acceptance').waitFor(WAIT);
  expect(await findSeriousAccessibilityProblems(page)).toEqual([]);
  await page.keyboard.press('Escape');

  const other = await signIn(guest, cloud, 'collaborator');
  const invitation = other.getByRole('article', { name: 'Invitation to Shop' });
  await invitation.getByRole('button', { name: 'Accept' }).press('Enter', WAIT);
  await other.getByRole('heading', { name: 'What you want to build on Shop' }).waitFor(WAIT);
  await choose(other, 'Leave project');
  expect(await findSeriousAccessibilityProblems(other)).toEqual([]);
  await press(other, 'button', 'Leave project');
  await landing(other).waitFor(WAIT);
  const { members } = await host.ask('GET', `/projects/${host.checkout.id}/memberships`);
  expect(members).toHaveLength(1);

  await cloud.addFault({
    kind: 'status',
    status: 500,
    method: 'DELETE',
    path: '/projects',
    times: 1,
  });
  await choose(page, 'Remove');
  await press(page, 'button', 'Remove');
  await press(page, 'button', 'OK');
  await choose(page, 'Remove');
  await press(page, 'button', 'Remove');
  await landing(page).waitFor(WAIT);
  expect(await host.ask('GET', '/projects')).toEqual([]);
  expect(await readdir(project)).toEqual(files);
});
