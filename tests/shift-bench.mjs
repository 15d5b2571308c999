// Prints the highest layout shift score of several rounds, which shows how much the page moves unexpectedly.
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, it } from 'vitest';
import { ANSWER, addTurns } from './long-chat';
import { prepareWindowPage } from './window-page';

const RUNTIME = 'runtime';
const TURNS = 3;
const ROUNDS = 5;
const WITH_DIAGRAM = `${ANSWER}

\`\`\`mermaid
flowchart TD
  Editor --> Queue
  Queue --> Server{Is it there?}
  Server -->|yes| Send
  Server -->|no| Wait
\`\`\`

That is all.`;
/** How long to wait until elements that load late no longer move the rest of the page. */
const SETTLED_MS = 3000;

const window = await prepareWindowPage();
const { page, call } = window;

/**
 * Creates a chat with several finished turns through the API and returns its ID. It uses
 * `runtime`, so it can only be called once the runtime is linked.
 */
async function makeChat(project, title, answer) {
  const { id } = await call('POST', '/chat/conversations', {
    project_id: project.id,
    checkout_binding_id: project.checkout_binding_id,
  });
  await call('PATCH', `/chat/conversations/${id}`, { title });
  await addTurns(call, runtime, id, { count: TURNS, answer });
  return id;
}

/**
 * Waits for the thread of this particular chat to be marked as ready, because the previous chat
 * may still be on the page.
 */
const isShown = (chat) =>
  page
    .locator(`.chat-thread-scroll[data-conversation-id="${chat}"][data-viewport-ready="true"]`)
    .waitFor();

/** Returns the sum of all layout shifts until the page has stopped moving. */
async function shiftDuring(act) {
  await act();
  await delay(SETTLED_MS);
  // `splice(0)` empties the list while reading it, so each measurement starts from zero. Shifts of
  // 0.02 and 0.01 give 0.03 and don't count again in the next round.
  return page.evaluate(() => globalThis.shifts.splice(0).reduce((sum, value) => sum + value, 0));
}

async function switchTo(title, chat) {
  await page.getByText(title, { exact: true }).first().click();
  await isShown(chat);
}

/**
 * Prints the worst round instead of an average, so that a single jump isn't hidden by calm rounds.
 */
const print = (name, rounds) =>
  process.stdout.write(`${name}\t${Math.max(...rounds).toFixed(4)}\n`);

// Has to be registered before the window opens its page, because it runs at the start of each new
// document. A reload therefore begins with an empty list.
await page.addInitScript(() => {
  globalThis.shifts = [];
  new PerformanceObserver((list) => {
    for (const { value } of list.getEntries()) globalThis.shifts.push(value);
  }).observe({ type: 'layout-shift', buffered: true });
});
const runtime = await window.linkRuntime(RUNTIME);
afterAll(() => window.close());

it('measures how much the page shifts while chats and the window open', async () => {
  await window.createProjectChat(RUNTIME);
  const [project] = await call('GET', '/projects');
  await call('POST', '/projects', { name: 'Garden' });
  const beside = await makeChat(project, 'Beside a panel', WITH_DIAGRAM);
  const alone = await makeChat(project, 'Alone');

  await window.open(`/chat/${beside}`);
  await isShown(beside);
  // Opens a side panel with two tabs next to the first chat. Switching between the chats then also
  // shows or hides the panel, which can move the page.
  await page.getByRole('button', { name: /^Open side panel/ }).click();
  await page.locator('.tool-picker__option', { hasText: 'Track tasks' }).click();
  await page.locator('.project-selector__name').click();
  await page.getByRole('menuitem', { name: 'Open Garden as a new tab' }).click();
  await page.getByRole('tab', { name: 'Garden' }).waitFor();
  await switchTo('Alone', alone);
  await delay(SETTLED_MS);
  // Visits both chats once and discards the result, so that the rounds don't include what is
  // loaded only on the first visit. It ends at the chat with the panel, where each round starts.
  await shiftDuring(() => switchTo('Beside a panel', beside));

  const [switches, starts] = [[], []];
  // Each round adds two switches and one start, which makes ten and five values in total.
  for (let round = 0; round < ROUNDS; round++) {
    switches.push(await shiftDuring(() => switchTo('Alone', alone)));
    switches.push(await shiftDuring(() => switchTo('Beside a panel', beside)));
    starts.push(
      await shiftDuring(async () => {
        await window.open(`/chat/${beside}`);
        await isShown(beside);
        // The diagram is drawn late, and the space it takes can move the text. Waiting for it
        // makes sure that its shift is counted.
        await page.locator('.mermaid-diagram__svg').last().waitFor();
      }),
    );
  }
  print('switch-shift', switches);
  print('start-shift', starts);
  runtime.close();
});
