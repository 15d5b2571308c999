/*
 * Follows one task board through three kinds of changes: by keyboard and drag in the first window,
 * by an agent's tool call, and as seen in a collaborator's window. The test is a single long
 * sequence, in which each step builds on the tasks and columns that the previous steps left. At
 * the end, both windows must show the same four columns, and the chat must still use the project's
 * own folder.
 */
import type { Locator, Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it, onTestFinished } from 'vitest';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { TestApplication } from './application-fixture';
import { eventually, WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { showChat } from './sidebar-steps';
import { signIn } from './signed-in-window';
import { WorkingApplication } from './working-application';

let working: WorkingApplication;
beforeEach(async () => {
  working = await WorkingApplication.start();
});
afterEach(() => working.stop());

/**
 * Opens the task panel beside a chat and waits for the Backlog column, so that callers can act on
 * the board at once. Both windows use it, and each result stays bound to the page that was passed.
 */
async function openBoard(page: Page, chat: string) {
  await showChat(page, chat);
  await page.getByRole('button', { name: /^Open side panel/ }).click(WAIT);
  const panel = page.locator('.right-rail__slot');
  await panel.getByRole('button', { name: /^Tasks/ }).click(WAIT);
  const column = (name: string) => panel.getByRole('region', { name, exact: true });
  await column('Backlog').waitFor(WAIT);
  return {
    panel,
    column,
    // Compares the complete list of titles in order, so it also fails if a moved card is still in
    // its old column or appears twice. Polls, because changes reach the board with a delay.
    shows: (name: string, titles: string[]) =>
      eventually(async () =>
        expect(await column(name).locator('.task-card__title').allTextContents()).toEqual(titles),
      ),
  };
}

/** Sends synthetic events instead of moving the mouse, because a real drag is unreliable on a busy computer. */
async function drag(card: Locator, column: Locator): Promise<void> {
  // Synthetic events would also reach a card that can't be dragged, so this waits until the card
  // has the attribute `draggable="true"`.
  await card.and(card.page().locator('[draggable="true"]')).waitFor(WAIT);
  // All four events share this one object in the page, so that the drop can read what the start of
  // the drag stored.
  const dataTransfer = await card.page().evaluateHandle('new DataTransfer()');
  await card.dispatchEvent('dragstart', { dataTransfer });
  await column.dispatchEvent('dragover', { dataTransfer });
  await column.dispatchEvent('drop', { dataTransfer });
  await card.dispatchEvent('dragend', { dataTransfer });
}

it('the user, an agent and a collaborator can change the same task board', async () => {
  const { page, cloud, checkout } = working;
  const chat = await working.newChat('ask_first');
  const board = await openBoard(page, chat);

  await board.panel.getByRole('button', { name: 'Add a task' }).dblclick(WAIT);
  // Resolves as soon as the title field accepts text. The field is read-only while a title is being saved, even if the
  // task is already displayed.
  const isWritable = () =>
    page.locator('[aria-label="Title of the new task"]:focus:read-write').waitFor(WAIT);
  // The order matters: the later steps refer to the first of these tasks as T-1 and to the third
  // as T-3.
  for (const title of ['Read notes', 'Write notes', 'Print notes']) {
    await isWritable();
    await page.keyboard.type(title);
    await page.keyboard.press('Enter');
    await board.column('Backlog').locator('.task-card', { hasText: title }).waitFor(WAIT);
  }
  await isWritable();
  // An unfinished title must survive a change of tabs: “Half” is typed, the panel shows the files
  // and then the tasks again, and “way” must continue the same draft. Escape then discards it, so
  // no later list contains “Halfway”.
  await page.keyboard.type('Half');
  await board.panel.getByRole('button', { name: 'Open side panel tab' }).press('Enter');
  await board.panel.getByRole('button', { name: /^Files/ }).press('Enter');
  await board.panel.getByRole('tab', { name: 'Tasks' }).press('Enter');
  await board.panel.getByRole('button', { name: 'New task' }).press('Enter');
  await isWritable();
  await page.keyboard.type('way');
  const title = board.panel.getByRole('textbox', { name: 'Title of the new task' });
  await eventually(async () => expect(await title.inputValue()).toBe('Halfway'));
  await page.keyboard.press('Escape');

  await drag(board.panel.locator('.task-card', { hasText: 'Write' }), board.column('In Progress'));
  await board.shows('In Progress', ['Write notes']);

  // Moves a task with the keyboard, because everything that can be done by dragging must also work in this way.
  await board.panel.locator('.task-card', { hasText: 'Read' }).press('Enter');
  const drawer = board.panel.getByRole('region', { name: 'Details for T-1' });
  expect(await findSeriousAccessibilityProblems(page)).toEqual([]);
  await page.setViewportSize({ width: 1100, height: 800 });
  await board.panel.getByRole('button', { name: 'Full screen panel' }).press('Enter');
  // Playwright only hovers over an element that isn't covered by another one, so this fails if the
  // drawer's button can't be reached in full screen at this window size.
  await drawer.getByRole('button', { name: 'Move to' }).hover(WAIT);
  await board.panel.getByRole('button', { name: 'Exit full screen' }).press('Enter');
  await board.panel.getByRole('button', { name: 'Full screen panel' }).waitFor(WAIT);

  await drawer.getByRole('button', { name: 'Read notes' }).press('Enter');
  // The keyboard types into whatever has the focus, so the title field must have it first. The
  // typed text must land after the existing title, which gives “Read notes aloud”.
  await drawer.locator('input:focus, textarea:focus').waitFor(WAIT);
  await page.keyboard.type(' aloud');
  await page.keyboard.press('Enter');
  await board.shows('Backlog', ['Read notes aloud', 'Print notes']);
  await drawer.getByRole('button', { name: 'Move to' }).press('Enter');
  // Without this wait, the End key could be pressed before the menu handles keys. End goes to the
  // last entry, which must be Done.
  await page.locator('[role="menuitem"]:focus').waitFor(WAIT);
  await page.keyboard.press('End');
  await page.keyboard.press('Enter');
  await board.shows('Done', ['Read notes aloud']);
  // After the move, the focus must be on an element of the same task, or a keyboard user would
  // lose their place.
  await eventually(async () =>
    expect(await page.evaluate('document.activeElement.textContent')).toContain('T-1'),
  );

  const guest = await working.addCollaborator();
  const { id: guestsChat } = await guest('POST', '/chat/conversations', {
    project_id: checkout.id,
  });
  // A second application that connects to the same cloud, signed in as the collaborator. It is
  // removed separately, because stopping the first one in `afterEach` doesn't refer to it.
  const other = await TestApplication.start(cloud.address);
  onTestFinished(() => other.remove());
  const guestsBoard = await openBoard(
    await signIn(other, cloud, 'collaborator'),
    String(guestsChat),
  );

  // T-3 is “Print notes”, which nothing has changed since it was added, hence version 1. The move
  // empties the Backlog of old tasks, so only “Sort notes” remains there.
  const changes = [
    { action: 'add', title: 'Sort notes' },
    { action: 'move', task: 'T-3', version: 1, status: 'review' },
  ];
  await sendPrompt(page, `use change_task_board ${JSON.stringify({ changes })}`);
  await working.allowOnce();
  for (const { shows } of [board, guestsBoard]) {
    await shows('Backlog', ['Sort notes']);
    await shows('In Progress', ['Write notes']);
    await shows('Review', ['Print notes']);
    await shows('Done', ['Read notes aloud']);
  }
  // The agent only changes the task board, not any files, so the chat doesn't get a worktree of its own.
  expect(await working.getChatFolder(chat)).toBe(working.project);
});
