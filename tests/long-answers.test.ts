/*
 * Checks that the text on the screen stays where it is while a very long answer is still being
 * rendered. The setup stores one turn in each of two chats, a short one and one with 300 sections,
 * and all steps share one page. The test compares the position of a heading before and after the
 * rest of the answer appears, first near the end and then halfway up, after a visit to the short
 * chat.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { eventually, WAIT } from './eventually';
import { ANSWER, addTurns } from './long-chat';
import { showChat } from './sidebar-steps';
import { prepareWindowPage, type WindowPage } from './window-page';

const DESK = 'desk-runtime';
const SECTIONS = 300;

let window: WindowPage;
let long: string;
let short: string;

const run = <Result>(script: string) => window.page.evaluate<Result>(script);
/** Returns the position of a section's heading, or null if it isn't rendered yet. */
const topOf = (section: number) =>
  run<number | null>(`
    [...document.querySelectorAll('.markdown-content h2')]
      .find(({ textContent }) => textContent === 'Section ${section}')
      ?.getBoundingClientRect().top ?? null
  `);
/**
 * The answer is complete once all headings exist and no inline style mentions `contain` any more.
 * Both are polled, because the parts arrive over time.
 */
const isWhole = () =>
  eventually(async () => {
    expect(await run(`document.querySelectorAll('.markdown-content h2').length`)).toBe(SECTIONS);
    expect(await run(`document.querySelector('[style*="contain"]')`)).toBeNull();
  });

beforeAll(async () => {
  window = await prepareWindowPage();
  const call = window.call as Parameters<typeof addTurns>[0];
  [long, short] = [await window.createProjectChat(DESK), await window.createProjectChat(DESK)];
  const runtime = await window.linkRuntime(DESK);
  const sections = Array.from({ length: SECTIONS }, (_, n) => `## Section ${n}\n\n${ANSWER}`);
  await addTurns(call, runtime, short, { count: 1 });
  await addTurns(call, runtime, long, { count: 1, answer: sections.join('\n\n') });
  runtime.close();
});
afterAll(() => window.close());

it('a very long answer is rendered in parts, without moving what the user is reading', async () => {
  const { page } = window;
  await window.open(`/chat/${short}`);
  await page.locator('.markdown-content').first().waitFor(WAIT);
  await showChat(page, long);
  await eventually(async () => expect(await topOf(SECTIONS - 1)).not.toBeNull());
  await page.mouse.move(700, 400);
  await page.mouse.wheel(0, -900);
  await eventually(async () => expect(await topOf(SECTIONS - 2)).toBeGreaterThan(700));
  const near = Number(await topOf(SECTIONS - 2));
  await isWhole();
  expect(Math.abs(Number(await topOf(SECTIONS - 2)) - near)).toBeLessThanOrEqual(1);

  // Half the scroll position is roughly the middle of the answer, so section 150 should be within
  // 2000 pixels of the top of the window.
  await run(`document.querySelector('.chat-thread-scroll').scrollTop /= 2`);
  const section = Math.floor(SECTIONS / 2);
  const deep = Number(await topOf(section));
  expect(Math.abs(deep)).toBeLessThan(2000);
  // Scroll events are dispatched before the callbacks of an animation frame, so after this the
  // page has handled the new position and can restore it later.
  await run('new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))');
  await showChat(page, short);
  await showChat(page, long);
  await eventually(async () => expect(await topOf(section)).not.toBeNull());
  expect(Math.abs(Number(await topOf(section)) - deep)).toBeLessThanOrEqual(1);
  await isWhole();
  expect(Math.abs(Number(await topOf(section)) - deep)).toBeLessThanOrEqual(1);
});
