/*
 * Creates, discusses and merges pull requests through the side panel, first in a project that
 * existed at the start and then in one made during the test. Each merge is checked in two places:
 * in the repository on the host, using git, and in the project folder on disk. The helpers share
 * the page and the application that beforeEach assigns, so they work only inside a test. The last
 * part checks where chats continue after a merge.
 */
import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import {
  commitFile,
  makeRepository,
  setGitIdentity,
} from '../app/features/project-source/main/project-fixture';
import { runGit } from '../base/node/git/run-git-fixture';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { openNewChat } from './sidebar-steps';
import { WorkingApplication } from './working-application';

let working: WorkingApplication;
let page: Page;

beforeEach(async () => {
  working = await WorkingApplication.start(async (folder) => {
    await makeRepository(folder);
    await setGitIdentity(folder);
    await commitFile(folder, 'own.txt', 'mine');
  });
  ({ page } = working);
  // The JSON contains only double quotes, so it fits between the single quotes of the script
  // below. It is stored before the test opens its first chat.
  const settings = JSON.stringify({ permissionMode: 'full_access' });
  await page.evaluate(`localStorage.setItem('vostrel.modelSelection.v1', '${settings}')`);
});
afterEach(() => working.stop());

/**
 * A string matches part of a name regardless of case, so "Squash and merge" also matches "Confirm
 * squash and merge". Without first(), Playwright would refuse to click when both are present.
 */
const press = (name: string | RegExp) => page.getByRole('button', { name }).first().click(WAIT);
const tab = (name: RegExp) => page.getByRole('tab', { name }).click(WAIT);
const seen = (text: string | RegExp) => page.getByText(text).first().waitFor(WAIT);

/** Returns a file from the main branch on Vostrel Git. */
const hostFile = async (folder: string, file: string) => {
  // The last part of the remote's address is also the name of the repository's folder on the host.
  // Git reads that folder directly, so the result doesn't depend on what the project has fetched.
  const origin = await runGit(['remote', 'get-url', 'origin'], folder);
  const repository = join(working.cloud.folder, 'repositories', basename(origin));
  return runGit(['--git-dir', repository, 'show', `main:${file}`], folder);
};

/**
 * Leaves a message on the screen, with the pointer over it, while a pull request is created.
 * Playwright clicks only what can receive the click, so a message covering the button would make
 * the next step time out.
 */
async function showMessageInCorner(): Promise<void> {
  const message = `{ id: 0, message: 'Unread', duration: 1e9, onUndo() {} }`;
  await page.evaluate(
    `dispatchEvent(new CustomEvent('vostrel:action-snackbar', { detail: ${message} }))`,
  );
  await page.getByText('Unread').hover(WAIT);
}

/** Sends a prompt in the open chat, and creates a pull request from its work. */
async function propose(prompt: string): Promise<void> {
  await sendPrompt(page, prompt);
  // The agent must have finished before the panel is opened, so that its changes are complete when
  // the pull request is created.
  await seen(/^Worked for/);
  await press('Open side panel');
  await press(/^Changes /);
  await showMessageInCorner();
  await press('Create pull request');
  await page.getByRole('button', { name: 'Squash and merge' }).waitFor(WAIT);
}

it('the work of a chat can be merged through a pull request, in an existing project and in a new one', async () => {
  await openNewChat(page, 'Full access');
  await propose('write shop.txt: open');
  await press('Squash and merge');
  await press('Confirm squash and merge');
  await seen('Merged PR #1.');
  expect(await hostFile(working.project, 'shop.txt')).toBe('open');
  // This file was committed before the chat began, so the squashed commit must have been added to
  // the existing history and not have replaced it.
  expect(await hostFile(working.project, 'own.txt')).toBe('mine');
  expect(await readFile(join(working.project, 'shop.txt'), 'utf8')).toBe('open\n');

  await press('New project');
  await page.getByRole('menuitem', { name: 'Start new project' }).click(WAIT);
  await page.getByRole('textbox', { name: 'Project name' }).fill('My Shop');
  await page.keyboard.press('Enter');
  await page.getByRole('dialog').waitFor({ state: 'detached', ...WAIT });
  await page.getByRole('heading', { name: 'What you want to build on My Shop' }).waitFor(WAIT);
  const folder = join(working.application.home, 'vostrel-projects', 'my_shop');
  await propose('write notes.txt: first');
  await tab(/^Files changed/);
  await page.getByRole('group', { name: 'Changes of notes.txt' }).getByText('first').waitFor(WAIT);
  await tab(/^Conversation/);
  // The comment holds markup that must stay plain text. If the image became a real element, its
  // failed loading would set the page title to "ran", which is checked after the comment is shown.
  const comment = 'Fine <img src=x onerror="document.title=\'ran\'"> [it](javascript:alert(1))';
  await page.getByRole('textbox', { name: 'Leave a comment' }).fill(comment);
  // The low window leaves little height for the comment form, whose button must still be reachable
  // in full screen.
  await page.setViewportSize({ width: 1200, height: 560 });
  await press('Full screen panel');
  await press(/^Comment$/);
  await seen('Comment posted.');
  await press('Exit full screen');
  await seen(/^Fine <img/);
  expect(await page.title()).not.toBe('ran');
  const projects = (await working.ask('GET', '/projects')) as unknown as Record<string, string>[];
  // This comment arrives through the interface of the cloud and not through the panel. The open
  // panel must therefore display it without any action by the user.
  await working.ask('POST', '/forge/pull-requests', {
    project_id: projects.find(({ name }) => name === 'My Shop')?.id,
    action: 'comments.create',
    number: 1,
    body: 'From afar',
  });
  await seen('From afar');
  expect(await findSeriousAccessibilityProblems(page, '.right-rail__slot')).toEqual([]);
  await press('Squash and merge');
  await press('Confirm squash and merge');
  // The number is 1 again, because the new project counts its own pull requests.
  await seen('Merged PR #1.');
  expect(await hostFile(folder, 'notes.txt')).toBe('first');
  expect(await readFile(join(folder, 'notes.txt'), 'utf8')).toBe('first\n');

  // The pull request is merged, so this chat and the next one must continue from the merged work.
  await sendPrompt(page, 'write more.txt: second');
  await seen(/This chat's pull request was merged/);
  await press('All changes');
  await seen('Previous PR checkout');
  await seen('1 untracked');
  await openNewChat(page, 'Full access');
  // The new chat has no earlier messages to rely on, so it can answer "first" only if its folder
  // contains the merged file.
  await sendPrompt(page, 'read notes.txt');
  await seen(/^first\s*$/);
});
