/*
 * Runs two applications against one cloud: the host's, which has the project, and a guest's, in
 * which a collaborator opens the same chat. What the collaborator asks for happens in the chat's
 * folder on the host's side, after the host has pressed “Allow once”. The steps build on each
 * other: the first command creates `from-afar`, which the collaborator later deletes by hand.
 */
import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { TestApplication } from './application-fixture';
import { eventually, WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { seriousFindings } from './serious-findings';
import { signIn } from './signed-in-window';
import { WorkingApplication } from './working-application';

/**
 * The message field appears once the chat is open, so later steps can type at once.
 */
const open = async (page: Page, chat: string) => {
  await page.getByText(chat).first().click(WAIT);
  await page.getByRole('textbox', { name: 'Message' }).waitFor(WAIT);
};

it('the host is asked by name for others, and not at all for himself', async () => {
  const host = await WorkingApplication.start(makeRepository);
  onTestFinished(() => host.stop());
  const { cloud, page } = host;
  // This file lies in the project itself, outside the folder in which the chat works.
  await writeFile(join(host.project, '.env'), 'KEY=1');
  const chat = await host.newChat('full_access');
  await host.submit(chat, 'list .');
  const member = await host.addCollaborator();
  const guest = await TestApplication.start(cloud.address);
  onTestFinished(() => guest.remove());
  const other = await signIn(guest, cloud, 'collaborator');
  await open(other, 'list .');
  await open(page, 'list .');

  await sendPrompt(other, 'run echo Hi > from-afar; echo Done from afar');
  await page.getByText('collaborator@vostrel.localhost').waitFor(WAIT);
  await other.getByText('The host is asked').waitFor(WAIT);
  await page.getByRole('button', { name: 'Allow once' }).click();
  await other.locator('.answer-stream', { hasText: 'Done from afar' }).waitFor(WAIT);
  const folder = await host.folderOf(chat);
  expect(folder).not.toBe(host.project);
  expect(existsSync(join(folder, 'from-afar'))).toBe(true);
  // Sends the request directly, without a window and thus without a question to the host. The path
  // leads to the project's `.env`, and the cloud must refuse it.
  const answer = await member('POST', `/chat/conversations/${chat}/host-operations/execute`, {
    ...{ action_id: 'a', operation_name: 'project.file.read_chunk' },
    payload: { filePath: '.env', workspacePath: host.project },
  });
  expect(answer).toMatchObject({ response: { error: { code: 'FORBIDDEN' } } });

  await sendPrompt(other, 'edit readme.md: A project => A shop');
  const change = page.getByRole('group', { name: 'Changes of readme.md' });
  await change.getByText('A shop').waitFor(WAIT);
  expect(await seriousFindings(page, '.permission-request-card')).toEqual([]);
  await page.getByRole('button', { name: "Don't allow" }).click();

  // What he does by hand is asked about as well.
  const press = (name: string | RegExp) => other.getByRole('button', { name }).click(WAIT);
  await press('Open side panel');
  await press(/^Changes /);
  await press('Show working tree');
  await press('Revert file');
  await press('Delete file');
  await other.getByText('The host is asked to allow this.').waitFor(WAIT);
  await page.getByText('Delete from-afar').waitFor(WAIT);
  // The file must still exist while the question is open, so the deletion has to wait for the
  // answer.
  expect(existsSync(join(folder, 'from-afar'))).toBe(true);
  await page.getByRole('button', { name: 'Allow once' }).click();
  await eventually(() => expect(existsSync(join(folder, 'from-afar'))).toBe(false));

  // Nobody presses “Allow once” here. If the host were asked about his own command, `own` would
  // not appear and the test would fail.
  await sendPrompt(page, 'run touch own');
  await eventually(() => expect(existsSync(join(folder, 'own'))).toBe(true));
});
