// Measures how fast the window responds with 5,000 chats in 100 projects. Prints medians in milliseconds: the elapsed
// time, followed by the CPU time of the page's main thread.
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, it } from 'vitest';
import { longestTask, medianOf, print, timeBetween } from './main-thread.mjs';
import { prepareWindowPage } from './window-page';

const PROJECTS = 100;
/**
 * The literal `chat 49` in `rowsOf` and `switchTo` is the last chat of a project, so it has to
 * change together with this number.
 */
const CHATS_OF_EACH = 50;
/**
 * At 50 chats per project, 1,000 renames reach the newest 20 projects, which are Project 80 to
 * Project 99.
 */
const EVENTS = 1000;
const ROUNDS = 5;
const REQUESTS_AT_A_TIME = 16;

const window = await prepareWindowPage();
const { page, call } = window;

/**
 * Calls `work` with each index from 0 to `count - 1`, with up to 16 calls running at once. The
 * workers share `next`, and `next++` runs before the `await`, so no two of them get the same
 * index. The calls may finish in any order.
 */
async function repeat(count, work) {
  let next = 0;
  const worker = async () => {
    while (next < count) await work(next++);
  };
  await Promise.all(Array.from({ length: REQUESTS_AT_A_TIME }, worker));
}

/** Intercepts the realtime messages of the cloud service, so that they can be held back and delivered all at once. */
async function interceptMessages() {
  // While this is null, messages pass straight through to the page. While it is an array, they
  // pile up there instead.
  let held = null;
  let toPage;
  // Has to be registered before the page opens its connection, because Playwright routes only the
  // sockets that are created afterwards.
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
    async hasHeld(count) {
      // Counts the events and not the messages, because one message can carry several events.
      // Splitting gives one piece more than there are events, so 1,000 events make 1,001 pieces
      // and end the loop. `hold` must have been called before, since `held` is null otherwise.
      while (held.join('\n').split('"conversation.updated"').length <= count) await delay(50);
    },
    release() {
      // Sends everything in the order of arrival without a pause, so that the page gets the burst
      // in one go. Later messages then pass directly again.
      for (const message of held) toPage.send(message);
      held = null;
    },
  };
}

async function openList() {
  await window.open();
  await rowsOf('Project 99').waitFor();
  await delay(1500);
}

const rowsOf = (project) => page.getByText(`${project}, chat 49`, { exact: true });

/** Loads all chats of the project. */
async function readAllChats() {
  const more = page.getByRole('button', { name: 'More chats' });
  while (await more.isVisible()) {
    await more.click();
    await page.getByText('Loading...').waitFor({ state: 'detached' });
  }
}

async function scrollThrough() {
  const list = page.locator('.sidebar__scroll');
  for (let step = 1; step <= 50; step++) {
    // Steps 1 to 49 scroll from 2% to 98% of the height. Step 50 gives 0, so the list ends with a
    // jump back to the top.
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

/** Selects a project, and waits until its chats are painted. */
async function switchTo(project) {
  await page.locator('.project-selector__name').click();
  // The space after the name keeps `Project 9` from matching `Project 99` as well.
  const item = page.getByRole('button', { name: new RegExp(`^${project} `) });
  await item.scrollIntoViewIfNeeded();
  await item.evaluate(
    (button, wanted) =>
      new Promise((resolve) => {
        // Removes the marks of the previous switch, so that the measurement can't pair an old mark
        // with a new one.
        performance.clearMarks();
        performance.mark('project-chosen');
        const look = () => {
          const titles = [...document.querySelectorAll('.sidebar-row .u-nav-row__title')];
          if (!titles.some(({ textContent }) => textContent === wanted)) {
            requestAnimationFrame(look);
            return;
          }
          // The page posts a message to itself on this channel. The message arrives after the current frame has been
          // painted.
          const { port1, port2 } = new MessageChannel();
          port1.onmessage = () => {
            performance.mark('project-painted');
            resolve();
          };
          port2.postMessage(null);
        };
        button.click();
        requestAnimationFrame(look);
      }),
    `${project}, chat 49`,
  );
}

async function dragEdge({ x, y, width }) {
  const edge = x + width / 2;
  await page.mouse.move(edge, y + 300);
  await page.mouse.down();
  for (let step = 1; step <= 60; step++) {
    // Swings the edge up to 60 pixels to either side. The sine runs to 10 radians, which is about
    // one and a half swings.
    await page.mouse.move(edge + 60 * Math.sin(step / 6), y + 300);
    await delay(16);
  }
  await page.mouse.up();
  await delay(300);
}

/**
 * Place 4,999 gives `Project 99, chat 49`, and place 50 gives `Project 1, chat 0`.
 */
const titleOf = (place) =>
  `Project ${Math.floor(place / CHATS_OF_EACH)}, chat ${place % CHATS_OF_EACH}`;

const messages = await interceptMessages();
const conversations = [];
/**
 * Shared with `takeBurst`, which is passed on as a callback and reads the current round from here.
 */
let round = 0;

async function takeBurst() {
  messages.release();
  await page.getByText(`Round ${round}, change 0`, { exact: true }).waitFor();
  await delay(500);
}

afterAll(() => window.close());

it('measures how fast the window displays and updates many chats', async () => {
  for (let number = 0; number < PROJECTS; number++) {
    const name = `Project ${number}`;
    const { id: project_id } = await call('POST', '/projects', { name });
    for (let chat = 0; chat < CHATS_OF_EACH; chat++) {
      const { id } = await call('POST', '/chat/conversations', { project_id });
      conversations.push(id);
      await call('PATCH', `/chat/conversations/${id}`, {
        title: titleOf(conversations.length - 1),
      });
    }
  }
  const newestFirst = conversations.toReversed();
  const found = { 'open-sidebar': [], 'scroll-chats': [], 'realtime-burst': [] };
  const [switches, drags] = [[], []];
  for (round = 1; round <= ROUNDS; round++) {
    found['open-sidebar'].push(await longestTask(page, openList));
    await readAllChats();
    found['scroll-chats'].push(await longestTask(page, scrollThrough));
    // Ends on Project 99 again, because the burst that follows renames its chats.
    for (const project of [`Project ${40 + round}`, 'Project 99']) {
      const go = () => switchTo(project);
      switches.push(await timeBetween(page, 'project-chosen', 'project-painted', go));
    }
    messages.hold();
    await repeat(EVENTS, (index) =>
      call('PATCH', `/chat/conversations/${newestFirst[index]}`, {
        title: `Round ${round}, change ${index}`,
      }),
    );
    await messages.hasHeld(EVENTS);
    found['realtime-burst'].push(await longestTask(page, takeBurst));
    // Restores the titles, because `openList` and `switchTo` look for them in the next round.
    // `newestFirst[index]` is the chat at place `4999 - index`, hence the reversed index.
    await repeat(EVENTS, (index) =>
      call('PATCH', `/chat/conversations/${newestFirst[index]}`, {
        title: titleOf(conversations.length - 1 - index),
      }),
    );
    const edge = await page.getByRole('button', { name: 'Resize sidebar' }).boundingBox();
    drags.push(await longestTask(page, () => dragEdge(edge)));
  }

  const medians = Object.entries(found).map(([name, rounds]) => [name, medianOf(rounds)]);
  for (const [name, figures] of medians) print(name, figures);
  // Takes the worst of the three medians, separately for each kind of figure.
  const longest = (kind) => Math.max(...medians.map(([, figures]) => figures[kind]));
  print('longest-block', { block: longest('block'), work: longest('work') });
  print('project-switch', medianOf(switches));
  print('drag-longest-frame', medianOf(drags));
});
