/*
 * Takes a new user through the first steps in the real window: signing in, creating a project,
 * importing a folder, and chatting. Both tests end or kill the application at awkward moments and
 * compare what the window and the cloud service know after a restart. They have to run in this
 * order, because the second continues with the chat that the first one leaves in the project
 * `own`. `application.page()` is called again after each restart, since the old page is gone with
 * its process.
 */
import { mkdir, readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, onTestFailed } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { TestApplication, TestCloud } from './application-fixture';
import { openDisplay } from './display.mjs';
import { eventually, WAIT } from './eventually';
import { FolderChooser } from './folder-chooser';
import { sendPrompt } from './send-prompt';
import { undoFromNotification } from './sidebar-steps';
import { type CloudClient, createCloudClient, signIn } from './signed-in-window';

/**
 * The prompt with which the application itself starts the first chat of an imported project. The
 * second test finds the chat by the beginning of this text.
 */
const SETUP = 'Set up the development environment for this project and get a preview running.';

let closeDisplay: () => void;
let cloud: TestCloud;
let application: TestApplication;
let ask: CloudClient;

beforeAll(async () => {
  closeDisplay = await openDisplay();
  cloud = await TestCloud.start();
  application = await TestApplication.start(cloud.address, { DISPLAY: process.env.DISPLAY ?? '' });
  ask = await createCloudClient(cloud);
});
afterAll(async () => {
  // The application goes first, so that it doesn't lose its cloud service while it is still
  // running.
  await application.remove();
  await cloud.stop();
  closeDisplay();
});

/** Presses Enter instead of clicking, to test that everything can be done without a mouse. */
const press = (page: Page, role: 'button' | 'menuitem', name: string | RegExp) =>
  page.getByRole(role, { name }).press('Enter', WAIT);

/**
 * Asks the cloud service instead of the window, so it shows what was really stored. Projects are
 * found by name, which therefore has to be unique in these tests.
 */
async function chatsOf(projectName: string): Promise<{ id: string; status: string }[]> {
  const projects = (await ask('GET', '/projects')) as unknown as { id: string; name: string }[];
  const project = projects.find(({ name }) => name === projectName);
  // Without this, a missing project would lead to a request for the project `undefined` and a
  // confusing failure.
  expect(project).toBeDefined();
  const { conversations } = await ask('GET', `/chat/conversations?project_id=${project?.id}`);
  return conversations as unknown as { id: string; status: string }[];
}

it('if the application is killed while a new user adds a project, the project’s first chat is created after the restart', async () => {
  onTestFailed(() => console.log(application.output));
  const chooser = await FolderChooser.install(application.home);
  const own = join(application.home, 'own');
  await mkdir(own);
  await makeRepository(own);
  // Remembered for the end of the test, where the import must have neither added nor removed files
  // at the top of the user's folder.
  const ownFiles = await readdir(own);

  let page = await signIn(application, cloud);
  await press(page, 'button', /^Create new Project/);
  await page.getByRole('textbox', { name: 'Project name' }).waitFor(WAIT);
  expect(await findSeriousAccessibilityProblems(page)).toEqual([]);
  // Goes to whatever has the focus, so this also proves that the name field is focused without a
  // click.
  await page.keyboard.type("Ada's Shop");
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: "What you want to build on Ada's Shop" }).waitFor(WAIT);
  await page.getByRole('dialog').waitFor({ state: 'detached', ...WAIT });
  await page.locator(':focus[aria-label="Message"]').waitFor(WAIT);
  // The apostrophe is dropped and the space becomes an underscore: `Ada's Shop` is stored in
  // `adas_shop`.
  const folder = join(application.home, 'vostrel-projects', 'adas_shop');
  expect(await readdir(folder)).toContain('.git');

  // Delays the creation of chats, so that the application can be killed before the imported project has a chat.
  await cloud.addFault({
    kind: 'late',
    milliseconds: 600_000,
    method: 'POST',
    path: '/chat/conversations',
  });
  await press(page, 'button', 'New project');
  await press(page, 'menuitem', 'Open existing folder');
  await chooser.opened();
  await chooser.choose(own);
  await press(page, 'button', 'Onboard Project');
  await page.getByRole('heading', { name: 'What you want to build on own' }).waitFor(WAIT);
  // The request for the first chat is still held back at this point, so the application has to
  // remember on its own that the chat is due.
  await application.kill();
  // Has to come before the restart, or the new attempt would be held back for ten minutes too.
  await cloud.clearFaults();
  await application.resume();
  page = await application.page();

  await page.getByText(SETUP).first().waitFor(WAIT);
  await page.getByText('I am the built-in rehearsal model').waitFor(WAIT);
  const [chat, ...others] = await chatsOf('own');
  // The attempt before the kill and the one after it must not leave two chats.
  expect(others).toEqual([]);
  const projection = await ask('GET', `/agents/conversation-actors/${chat?.id}/projection`);
  // The setup prompt was sent once, not again after the restart.
  expect(projection.commands).toHaveLength(1);
  expect(await readdir(own)).toEqual(ownFiles);
});

it('a chat is still pinned, unread or archived after a restart', async () => {
  onTestFailed(() => console.log(application.output));
  let page = await application.page();
  const answers = page.getByText('I am the built-in rehearsal model');
  // The chat already holds the answer to the setup prompt, at index 0. The first prompt here
  // therefore waits for index 1, the last one for index 3.
  for (const [index, prompt] of ['Where do quokkas live?', 'One more', 'The last'].entries()) {
    await sendPrompt(page, prompt);
    await answers.nth(index + 1).waitFor(WAIT);
  }

  // Keeps the agent busy until this file exists, so that the user can open another chat before the answer arrives.
  const isLeft = join(application.home, 'is-left');
  await sendPrompt(page, `run until test -e ${isLeft}; do sleep 0.1; done`);
  await press(page, 'button', 'New chat inside this project');
  await page.getByRole('heading', { name: 'What you want to build on own' }).waitFor(WAIT);
  // Lets the agent finish while another chat is open, which is what makes the answer unread.
  await writeFile(isLeft, '');
  // A function, because `page` is replaced after the restart and a stored locator would still
  // belong to the old page.
  const chat = () => page.getByRole('button', { name: /^Set up the development/ });
  await chat()
    .filter({ has: page.getByRole('img', { name: 'Unread response' }) })
    .waitFor(WAIT);

  const act = async (action: string) => {
    const row = page.getByRole('listitem').filter({ has: chat() });
    await row.getByRole('button', { name: 'More options' }).press('Enter', WAIT);
    await press(page, 'menuitem', action);
  };
  const archive = async () => {
    await act('Archive chat');
    await page.getByText(/^Archiving chat/).waitFor(WAIT);
  };
  await act('Pin chat');
  await page.getByRole('list', { name: 'Pinned' }).getByText('Set up the').waitFor(WAIT);
  // Archives the chat and takes it back, so the restart also has to show that an undone archiving
  // stays undone.
  await undoFromNotification(page, () => act('Archive chat'));
  await page.getByText(/^Archiving chat/).waitFor({ state: 'detached', ...WAIT });
  await application.stop();
  await application.resume();
  page = await application.page();
  // One locator proves both: the chat is in the pinned list, and its button is still marked as
  // unread.
  await page
    .getByRole('list', { name: 'Pinned' })
    .getByRole('button', { name: /Unread response/ })
    .waitFor(WAIT);
  expect(await chatsOf('own')).toMatchObject([{ status: 'active' }]);

  await page.keyboard.press('Control+g');
  await page.locator(':focus[aria-label="Search projects and chats"]').waitFor(WAIT);
  await page.keyboard.type('quokkas');
  await page.getByText('In chats (1)').waitFor(WAIT);
  expect(await findSeriousAccessibilityProblems(page)).toEqual([]);
  await page.keyboard.press('Enter');
  const message = page.getByRole('main').getByText('Where do quokkas live?');
  // The message is the oldest of those the user typed, so opening the result has to scroll to it.
  // A position above 0 means that it isn't hidden beyond the upper edge.
  await eventually(async () => expect((await message.boundingBox())?.y).toBeGreaterThan(0));
  // The chat moves the focus to its message field when it has been drawn, which would close an open menu.
  await page.locator('[contenteditable="true"]:focus').waitFor(WAIT);
  // A second press of Enter is ignored for a moment after the first one has opened a chat.
  await page.waitForTimeout(1500);

  // Archives the chat and quits the application immediately. The chat must stay archived, even if the cloud service is
  // slow.
  await archive();
  // Added after the notification has appeared, so the delay meets requests that are sent while the
  // application quits.
  await cloud.addFault({
    kind: 'late',
    milliseconds: 1000,
    path: '/agents/conversation-actors/statuses',
  });
  await application.stop();
  // Waits until the chat is archived, because the cloud service may still be archiving it when the application has
  // ended.
  await eventually(async () =>
    expect(await chatsOf('own')).toMatchObject([{ status: 'archived' }]),
  );
});
