/*
 * Follows page annotations from the mouse to the agent: a user marks places on a web page, types
 * comments, and sends them with a prompt. The test pages report to the local site whenever the
 * marking overlay is added to them, and the test waits for these reports before it uses the mouse.
 * One long test shares the state of the window, so its numbers and order matter: the count of
 * reports grows from step to step, and annotations stay until they are sent. It ends with a
 * simulated power failure, after which an unsaved comment must be back.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { openDisplay } from './display.mjs';
import { eventually, WAIT } from './eventually';
import { type Site, serveSite } from './guest-fixture';
import { sendPrompt } from './send-prompt';
import { showChat } from './sidebar-steps';
import { WorkingApplication } from './working-application';

/**
 * The request to `/marking` is how the test learns that the overlay is in the page. The CDATA
 * section lets the same script stand in HTML pages and in the SVG drawing, which is parsed as XML;
 * the slashes hide its markers from JavaScript.
 */
const TELL_MARKING = `<script>//<![CDATA[
  const marking = () => document.querySelector('[data-vostrel-browser-annotation=""]');
  new MutationObserver((changes) => {
    if (changes.some(({ addedNodes }) => [...addedNodes].includes(marking()))) fetch('/marking');
  }).observe(document.documentElement, { childList: true, subtree: true });
//]]></script>`;

/**
 * The two “Save” buttons sit in a shadow root and differ only in the text beside them. The first
 * covers x 40 to 200 and y 120 to 160, and a click that reaches it changes the title to “Sent”.
 * The key `r` removes the overlay, as a page might do by itself.
 */
const ORDER = `<!doctype html><title>Order</title>
<style>
  body { font: 16px sans-serif; margin: 24px }
  iframe { position: absolute; top: 190px; left: 10px; width: 320px; height: 140px }
</style>
${TELL_MARKING}
<h1>New order</h1><p>Two pots of tea, and a cake for four.</p>
<my-order></my-order><iframe></iframe>
<script>
  document.querySelector('iframe').src = '//127.0.0.1:' + location.port + '/price';
  document.querySelector('my-order').attachShadow({ mode: 'open' }).innerHTML = \`
    <p>Tea <input type="submit" value="Save" onclick="document.title = 'Sent'"
      style="position: absolute; top: 120px; left: 40px; width: 160px; height: 40px"></p>
    <p>Cake <input type="submit" value="Save"></p>\`;
  addEventListener('keydown', ({ key }) => key === 'r' && marking()?.remove());
</script>`;

/**
 * A modal dialog is drawn above everything else in the page and makes the rest inert, and this one
 * also pulls the focus back. The overlay and its comment field have to work in spite of both.
 */
const TERMS = `<!doctype html><title>Terms</title>${TELL_MARKING}
<dialog style="top: 0; height: 300px"><input><p>Tea is paid at once.</p></dialog><img src="/late">
<script>
  document.querySelector('dialog').showModal();
  // Simulates a dialog that traps the focus: whenever another element gets it, moves it back to the text field.
  const field = document.querySelector('input');
  document.addEventListener('focusin', ({ target }) => target === field || field.focus());
</script>`;

/**
 * A document without `html` or `body`, so the overlay can't rely on either.
 */
const DRAWING = `<svg xmlns="http://www.w3.org/2000/svg"><title>Drawing</title>
${TELL_MARKING}<circle cx="100" cy="100" r="50"/></svg>`;

let closeDisplay: () => void;
let site: Site;
let working: WorkingApplication;

// The display must be open before the application starts, because its address is passed in the
// environment.
beforeEach(async () => {
  closeDisplay = await openDisplay();
  site = await serveSite({
    '/order': ORDER,
    '/price': 'The price',
    '/terms': TERMS,
    '/tea.svg': DRAWING,
  });
  working = await WorkingApplication.start(makeRepository, { DISPLAY: process.env.DISPLAY ?? '' });
});
afterEach(async () => {
  await working.stop();
  site.close();
  closeDisplay();
});

it("the agent receives the user's page annotations with their comments, positions and screenshots", async () => {
  const { page } = working;
  const { keyboard, mouse } = page;
  const chat = await working.newChat();
  await showChat(page, chat);
  const panel = page.locator('.right-rail__slot');

  await sendPrompt(page, `use browser_open {"url": "${site.origin}/order", "focus": true}`);
  await panel.getByRole('tab', { name: 'Order', exact: true }).waitFor(WAIT);
  await panel.getByRole('button', { name: 'Annotate page' }).press('Enter', WAIT);
  // Counts the reports since the start of the test, not since the last step. Starting to annotate
  // adds one, and so does saving a comment, after which the overlay is added again for the next
  // mark.
  const isMarking = (times: number) =>
    eventually(() =>
      expect(site.requests.filter((request) => request === 'GET /marking')).toHaveLength(times),
    );
  await isMarking(1);
  // Converts a position in the web page into one in the window by adding the upper left corner of
  // the page's region.
  const at = async (x: number, y: number): Promise<[number, number]> => {
    const view = await panel.getByRole('region', { name: 'Page' }).boundingBox();
    return [(view?.x ?? 0) + x, (view?.y ?? 0) + y];
  };
  /**
   * Types a comment, saves it, and immediately begins to type the next prompt. The comment field has the focus as soon
   * as something is selected.
   */
  const comment = async (text: string, number: number, nextPrompt = '') => {
    // The first annotation is saved by moving on with Tab and pressing Enter, the others by
    // pressing Enter in the field itself.
    await keyboard.type(text);
    if (number === 1) await keyboard.press('Tab');
    await keyboard.press('Enter');
    await keyboard.type(nextPrompt);
    await page.getByRole('button', { name: `Remove annotation ${number}` }).waitFor(WAIT);
  };

  // Both clicks hit the first “Save” button. Neither may reach the page, which the tab's title
  // `Order` confirms further down.
  await mouse.dblclick(...(await at(100, 125)));
  await comment('write wish.txt: make it green', 1);
  await isMarking(2);
  // Drags a rectangle from (20, 200) to (300, 300), which lies over the iframe. The mouse events
  // must reach the overlay and not the embedded page.
  await mouse.move(...(await at(20, 200)));
  await mouse.down();
  await mouse.move(...(await at(300, 300)), { steps: 3 });
  await mouse.up();
  await comment('Leave room for the price', 2, 'list');
  await page.getByRole('textbox', { name: 'Message' }).filter({ hasText: 'list' }).waitFor(WAIT);
  await isMarking(3);
  expect(await panel.getByRole('tab', { name: 'Order', exact: true }).count()).toBe(1);

  // With the focus in the page, `r` makes the page remove the overlay. Annotating must then be
  // possible again, which gives the fourth report.
  await page.locator('.browser-workspace__webview').focus();
  await keyboard.press('r');
  const annotate = panel.getByRole('button', { name: 'Annotate page' });
  await annotate.press('Enter', WAIT);
  await isMarking(4);
  await page.getByRole('button', { name: 'Send message', disabled: false }).press('Enter', WAIT);
  await annotate.waitFor(WAIT);
  // The prompt itself only says `list`. The file can therefore only come from the comment of the
  // first annotation, which tells the agent to write it.
  const wish = await eventually(async () =>
    readFile(join(await working.getChatFolder(chat), 'wish.txt'), 'utf8'),
  );
  expect(wish).toBe('make it green\n');
  const commands = JSON.stringify(
    await working.ask('GET', `/agents/conversation-actors/${chat}/projection`),
  );
  expect(commands).toContain('"screenshot_attachment_id":"');
  // The path leads through the shadow root of `my-order`, and the row “Tea” tells the button from
  // the one beside “Cake”.
  expect(commands).toContain('"selector":"html > body > my-order > p:nth-of-type(1) > input"');
  expect(commands).toContain('"row":"Tea"');
  expect(await working.ask('GET', `/chat/conversations/${chat}/attachments`)).toMatchObject([
    { filename: expect.stringMatching(/^browser-element_.*png$/), status: 'ready' },
    { filename: expect.stringMatching(/^browser-region_.*png$/), status: 'ready' },
  ]);

  const address = panel.getByRole('textbox', { name: 'Address' });
  const open = async (path: string, title: string) => {
    await address.fill(site.origin + path, WAIT);
    await address.press('Enter');
    await panel.getByRole('tab', { name: title, exact: true }).waitFor(WAIT);
  };
  await open('/terms', 'Terms');
  await annotate.press('Enter', WAIT);
  await isMarking(5);
  const { width = 0 } = (await panel.getByRole('region', { name: 'Page' }).boundingBox()) ?? {};
  await mouse.click(...(await at(width / 2, 200)));
  await comment('Say it kindly', 1);
  await isMarking(6);
  await panel.getByRole('button', { name: 'Stop annotating' }).press('Enter', WAIT);

  await open('/tea.svg', 'Drawing');
  await annotate.press('Enter', WAIT);
  await isMarking(7);
  await mouse.click(...(await at(100, 100)));
  // The number is 2 because the annotation of the previous page hasn't been sent and still counts.
  await comment('Fill the cup', 2);
  await isMarking(8);
  await panel.getByRole('button', { name: 'Stop annotating' }).press('Enter', WAIT);

  await open('/order', 'Order');
  await annotate.press('Enter', WAIT);
  await isMarking(9);
  await mouse.dblclick(...(await at(45, 140)));
  // This comment is left unsaved on purpose: no Enter follows, so only the draft can bring it
  // back.
  await keyboard.type('Half a wish');
  // Clicks the button of this annotation, which must not discard the comment.
  await mouse.click(...(await at(40, 120)));
  await keyboard.type(' for green');
  // The power failure must not come before the draft is on the disk. As long as the folder is
  // missing or empty, reading throws and the check is repeated.
  await eventually(async () => {
    const kept = join(working.application.userDataFolder, 'kept-texts');
    const [file = ''] = await readdir(kept);
    expect(await readFile(join(kept, file), 'utf8')).toContain('Half a wish for green');
  });
  await working.application.simulatePowerFailure();
  await working.restart();
  // After the restart the annotation is back without its picture, which is what the name of its
  // button says.
  const mark = working.page.getByRole('button', { name: 'Save Screenshot unavailable' });
  await mark.press('Enter', WAIT);
  await working.page.getByText('Half a wish for green').waitFor(WAIT);
});
