import { access, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { TestApplication } from './application-fixture';
import { eventually, WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { openNewChat } from './sidebar-steps';
import { signIn } from './signed-in-window';
import { WorkingApplication } from './working-application';

let working: WorkingApplication;

beforeAll(async () => {
  working = await WorkingApplication.start(makeRepository);
  // Stores the settings that the user has chosen last, because new chats use them.
  const settings = JSON.stringify({ permissionMode: 'ask_first' });
  await working.page.evaluate(`localStorage.setItem('vostrel.modelSelection.v1', '${settings}')`);
});
afterAll(() => working.stop());

/** Opens a new chat for each test. */
beforeEach(async () => {
  working.application.logOutputOnFailure();
  const { page } = working;
  await openNewChat(page, 'Ask first');
});

const press = (page: Page, name: string) =>
  page.getByRole('button', { name, exact: true }).click(WAIT);
const shownId = (page: Page) => String(new URL(page.url()).pathname.split('/').at(-1));
const PROMPT = '.chat-user-message-content';
async function textsOf(page: Page, rows: string): Promise<string[]> {
  const texts = await page.locator(rows).allInnerTexts();
  return texts.map((text) => text.replace(/\s+/g, ' '));
}

const prompts = (page: Page) => textsOf(page, PROMPT);

const transcript = async (page: Page) =>
  (await textsOf(page, `${PROMPT}, .answer-stream`)).join(' ');

it('sending a prompt scrolls to it, and queued prompts stay visible when the user scrolls up', async () => {
  const { page } = working;
  const latest = page.getByRole('button', { name: 'Scroll to bottom' });
  const readHigherUp = async () => {
    await page.getByRole('region', { name: 'Conversation' }).hover();
    await eventually(async () => {
      // Repeats this until the page has scrolled, because scrolling has no effect before the answer has been drawn.
      await page.mouse.wheel(0, -600);
      await latest.waitFor({ timeout: 2000 });
    });
  };
  await sendPrompt(page, 'run seq 1 99');
  await press(page, 'Allow once');
  await page.getByRole('button', { name: 'Send message' }).waitFor(WAIT);
  await readHigherUp();
  await sendPrompt(page, 'run sleep 2345');
  await latest.waitFor({ ...WAIT, state: 'hidden' });
  await press(page, 'Allow once');
  await page.getByRole('button', { name: 'Stop generating' }).waitFor(WAIT);
  await sendPrompt(page, 'list .');
  await page.getByText('Queued for the next turn').waitFor(WAIT);

  await readHigherUp();
  await eventually(async () => {
    const [button, queue] = [
      await latest.boundingBox(),
      await page.locator('.u-chat-tray').boundingBox(),
    ];
    expect((button?.y ?? Number.NaN) + (button?.height ?? 0)).toBeLessThan(queue?.y ?? Number.NaN);
  });

  const field = page.getByRole('textbox', { name: 'Message' });
  await field.press('ArrowUp');
  await eventually(async () => expect(await field.innerText()).toBe('list .'));
  await page.getByText('Queued for the next turn').waitFor({ ...WAIT, state: 'detached' });
});

it('a collaborator sends prompts to the same chat from another computer', async () => {
  const { page, cloud } = working;
  await sendPrompt(page, 'write mine.txt: one');
  await press(page, 'Allow once');
  await page.getByRole('button', { name: 'Send message' }).waitFor(WAIT);

  await working.addCollaborator();
  const other = await TestApplication.start(cloud.address);
  onTestFinished(() => other.remove());
  const guest = await signIn(other, cloud, 'collaborator');
  await guest.getByText('write mine.txt').first().click(WAIT);
  await eventually(async () => expect(shownId(guest)).toBe(shownId(page)));
  await eventually(async () => expect(await prompts(guest)).toEqual(['write mine.txt: one']));

  await sendPrompt(guest, 'write theirs.txt: two');
  // The host has to allow the collaborator's prompt, because it changes files on the host's computer.
  await press(page, 'Allow once');
  const both = ['write mine.txt: one', 'write theirs.txt: two'];
  for (const window of [page, guest]) {
    await eventually(async () => expect(await prompts(window)).toEqual(both));
    await eventually(async () => expect(await transcript(window)).toContain('Wrote theirs.txt'));
  }

  await sendPrompt(page, 'run until test -e go; do sleep 0.05; done');
  await press(page, 'Allow once');
  await guest.getByRole('button', { name: 'Stop generating' }).waitFor(WAIT);
  await sendPrompt(guest, 'list .', 'Control+Enter');
  await page.getByText('Waiting for the next step').waitFor(WAIT);
  await writeFile(join(await working.getChatFolder(shownId(page)), 'go'), '');
  await page.getByRole('button', { name: 'Send message' }).waitFor(WAIT);
  for (const window of [page, guest]) {
    const steering = window.locator('.chat-user-message', { hasText: 'list .' });
    await eventually(async () => {
      expect(await steering.count()).toBe(1);
      expect(await window.locator('.chat-message-row--ai').last().innerText()).toContain('list .');
    });
    await steering.getByRole('img', { name: /ollaborator/ }).waitFor(WAIT);
  }

  // Opens a new chat as the collaborator. The host's computer must create a worktree for it before the first prompt can
  // run.
  await guest.keyboard.press('Control+n');
  await guest.getByRole('heading', { name: /you want to build/ }).waitFor(WAIT);
  await sendPrompt(guest, 'list .');
  await eventually(async () => expect(await transcript(guest)).toContain('Listing ..'));
  await guest.getByRole('button', { name: 'Send message' }).waitFor(WAIT);
  expect(await working.getChatFolder(shownId(guest))).not.toBe(working.project);
});

it('a prompt is rejected if the request to cancel the prompt arrives first', async () => {
  const chat = await working.newChat();
  const cancel = { command_id: 'stop', kind: 'cancel', content: '', target_command_id: 'late' };
  await working.ask('POST', `/agents/conversation-actors/${chat}/commands`, { command: cancel });
  const told = { success: false, code: 'runtime_admission_cancelled', retryable: false };
  expect(await working.submit(chat, 'list .', 'late')).toMatchObject(told);
  expect(await working.submit(chat, 'list .', 'next')).toMatchObject({ success: true });
});

// This must be the last test, because it ends the cloud service.
it('the user queues, steers and stops prompts, allows commands, and finds the chat unchanged after a restart', async () => {
  const { page } = working;
  await sendPrompt(page, 'run sleep 2345');
  await press(page, 'Allow once');
  await page.getByRole('button', { name: 'Stop generating' }).waitFor(WAIT);

  await sendPrompt(page, 'write queued.txt: one');
  await page.getByText('Queued for the next turn').waitFor(WAIT);
  await sendPrompt(page, 'write steered.txt: two', 'Control+Enter');
  await page.getByText('Waiting for the next step').waitFor(WAIT);
  expect(await prompts(page)).toEqual(['run sleep 2345']);

  // Clicks this button only once, because a second click would stop the next turn.
  await press(page, 'Stop generating');
  await page.getByText(/^Canceled after/).waitFor(WAIT);
  await press(page, 'Allow once');
  const file = async (name: string) => join(await working.getChatFolder(shownId(page)), name);
  await eventually(async () =>
    expect(await readFile(await file('steered.txt'), 'utf8')).toBe('two\n'),
  );
  await expect(access(await file('queued.txt'))).rejects.toThrow();
  await press(page, "Don't allow");
  await page.getByRole('button', { name: 'Send message' }).waitFor(WAIT);
  expect(await prompts(page)).toEqual([
    'run sleep 2345',
    'write steered.txt: two',
    'write queued.txt: one',
  ]);

  await page.locator('.answer-stream--active').waitFor({ state: 'detached', ...WAIT });
  const before = await transcript(page);
  await working.application.stop();
  await working.restart();
  await eventually(async () => expect(await transcript(working.page)).toBe(before));

  // Restarts the application without the cloud service. The local copy of the chat must be sufficient to read it.
  await working.application.stop();
  await working.cloud.interrupt();
  await working.application.resume();
  const offline = await working.application.page();
  await eventually(async () => expect(await transcript(offline)).toBe(before));
});
