// Prints the longest time for which the window's main thread was busy at a stretch, in milliseconds,
// while a list of 5,000 conversations is opened, scrolled through, and changed by 1,000 realtime events
// at once: the median of several rounds. The second figure leaves out the time in which the machine was
// busy with other programs. The last line is for dragging the sidebar's edge, where each frame is a task
// of its own: its second figure is the page's own work for one frame.
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { runnerImport } from 'vite';
import { build } from '../scripts/build.mjs';
import { longestTask, medianOf, print } from './main-thread.mjs';

const CONVERSATIONS = 5000;
const EVENTS = 1000;
const ROUNDS = 5;
const REQUESTS_AT_A_TIME = 16;

await build(['proto', 'window']);
const { module } = await runnerImport(join(import.meta.dirname, 'window-page.ts'));
const window = await module.prepareWindowPage();
const { page, call } = window;

async function repeat(count, work) {
  let next = 0;
  const worker = async () => {
    while (next < count) await work(next++);
  };
  await Promise.all(Array.from({ length: REQUESTS_AT_A_TIME }, worker));
}

/** Can keep the service's realtime messages back, to let them all go at once. */
async function interceptMessages() {
  let held = null;
  let toPage;
  await page.routeWebSocket(/connection\/websocket/, (socket) => {
    toPage = socket;
    socket
      .connectToServer()
      .onMessage((message) => (held ? held.push(message) : socket.send(message)));
  });
  return {
    hold() {
      held = [];
    },
    release() {
      const messages = held;
      held = null;
      for (const message of messages) toPage.send(message);
      return messages.join('\n').split('"conversation.updated"').length - 1;
    },
  };
}

async function openList() {
  await window.open();
  await page.getByText('5,000').waitFor();
  await delay(500);
}

async function scrollThrough() {
  const list = page.locator('.plain-sidebar__scroller');
  for (let step = 1; step <= 50; step++) {
    await list.evaluate(
      (element, part) => {
        element.scrollTop = element.scrollHeight * part;
      },
      (step % 50) / 50,
    );
    await delay(40);
  }
  await delay(300);
}

async function dragEdge({ x, y, width }) {
  const edge = x + width / 2;
  await page.mouse.move(edge, y + 300);
  await page.mouse.down();
  for (let step = 1; step <= 60; step++) {
    await page.mouse.move(edge + 60 * Math.sin(step / 6), y + 300);
    await delay(16);
  }
  await page.mouse.up();
  await delay(300);
}

const messages = await interceptMessages();
const conversations = [];
let round = 0;

async function takeBurst() {
  if (messages.release() < EVENTS) throw new Error('The service told less than was changed.');
  await page.getByText(`Round ${round}, change 0`, { exact: true }).waitFor();
  await delay(500);
}

try {
  const { id: project_id } = await call('POST', '/projects', { name: 'Checkout' });
  await repeat(CONVERSATIONS, async (index) => {
    conversations[index] = await call('POST', '/chat/conversations', { project_id });
  });
  const newestFirst = conversations.toReversed();
  const found = { 'open-list': [], 'scroll-list': [], 'realtime-burst': [] };
  const drags = [];
  for (round = 1; round <= ROUNDS; round++) {
    found['open-list'].push(await longestTask(page, openList));
    found['scroll-list'].push(await longestTask(page, scrollThrough));
    messages.hold();
    await repeat(EVENTS, (index) =>
      call('PATCH', `/chat/conversations/${newestFirst[index].id}`, {
        title: `Round ${round}, change ${index}`,
      }),
    );
    found['realtime-burst'].push(await longestTask(page, takeBurst));
    await page.getByText(`Round ${round}, change 0`, { exact: true }).click();
    await page.getByRole('heading', { name: `Round ${round}, change 0` }).waitFor();
    const edge = await page.getByRole('button', { name: 'Resize sidebar' }).boundingBox();
    drags.push(await longestTask(page, () => dragEdge(edge)));
  }

  const medians = Object.entries(found).map(([name, rounds]) => [name, medianOf(rounds)]);
  for (const [name, figures] of medians) print(name, figures);
  const longest = (kind) => Math.max(...medians.map(([, figures]) => figures[kind]));
  print('longest-block', { block: longest('block'), work: longest('work') });
  print('drag-longest-frame', medianOf(drags));
} finally {
  await window.close();
}
