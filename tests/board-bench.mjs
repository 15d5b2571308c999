// Opens a board with 200 tasks, and moves one of them. Measures the longest time that the window's main thread was
// blocked. Prints the median of several rounds in milliseconds, first of the elapsed time, then of the thread's CPU
// time.
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, it } from 'vitest';
import { longestTask, medianOf, print } from './main-thread.mjs';
import { prepareWindowPage } from './window-page';

const TASKS = 200;
const ROUNDS = 7;
const STATUSES = ['backlog', 'in_progress', 'review', 'done'];

const window = await prepareWindowPage();
const { page, call } = window;
const panel = page.locator('.right-rail__slot');

// Finds cards by their CSS classes, because finding them by role and name would slow down the measured page.
const cardOf = (column, title) =>
  panel.locator(`.task-column:nth-child(${column}) .task-card`, { hasText: title });

async function openBoard() {
  await panel.locator('.tool-picker__option', { hasText: 'Track tasks' }).click();
  await cardOf(1, `Task ${TASKS}`).waitFor();
  await delay(300);
}

async function moveFirst(from, to) {
  await cardOf(from, 'Task 001').click();
  await panel.locator('.task-drawer footer button').first().click();
  await page.locator('[role="menuitem"]', { hasText: to.name }).click();
  await cardOf(to.column, 'Task 001').waitFor();
  await delay(300);
}

afterAll(() => window.close());

it('measures how long the window is blocked while a board opens and a task is moved', async () => {
  const chat = await window.createProjectChat('runtime');
  const [project] = await call('GET', '/projects');
  for (let number = 1; number <= TASKS; number++) {
    const status = STATUSES[number % STATUSES.length];
    await call('POST', `/projects/${project.id}/tasks`, {
      title: `Task ${String(number).padStart(3, '0')}`,
      status,
    });
  }
  await window.open(`/chat/${chat}`);
  await page.getByRole('button', { name: /^Open side panel/ }).click();
  await delay(1500);
  const rounds = [];
  const [review, done] = [
    { name: 'Review', column: 3 },
    { name: 'Done', column: 4 },
  ];
  for (let round = 0; round < ROUNDS; round++) {
    const [from, to] = round === 0 ? [2, done] : round % 2 === 0 ? [3, done] : [4, review];
    rounds.push(
      await longestTask(page, async () => {
        await openBoard();
        await moveFirst(from, to);
      }),
    );
    await panel.getByRole('tab', { name: 'Tasks' }).press('Delete');
    await delay(300);
  }
  print('board-longest-block', medianOf(rounds));
});
