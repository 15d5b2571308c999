/*
 * Drives the side panel of the running application through Playwright: files and wireframes from
 * answers, keyboard use, and narrow windows. Before each test a local server starts listening, and
 * its address is built into sample documents that are committed to a fresh project, so that any
 * request a displayed document manages to send ends up in one shared list. The application starts
 * after that, and the helpers look up its current page each time they are called. Most interface
 * changes arrive with a delay, so checks wait or are repeated until they hold.
 */
import { writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { commitFile, makeRepository } from '../app/features/project-source/main/project-fixture';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { eventually, WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { showChat } from './sidebar-steps';
import { WorkingApplication } from './working-application';

/** Documents that try to send requests to a server, which records them. */
const documentsThatCall = (url: string) => ({
  // The width ends up as the natural width of the displayed image, so a test can tell from outside
  // which version of the file is shown. The script would set a flag on the embedding page if it
  // were allowed to run there.
  picture: (width: number) =>
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="90">
<script>fetch('${url}/svg'); parent.isHarmed = true</script><image href="${url}/svg"/></svg>`,
  pdf: `%PDF-1.4
1 0 obj << /Type /Catalog /Pages 2 0 R
/OpenAction << /S /JavaScript /JS (app.launchURL\\('${url}/pdf'\\)) >> >> endobj
2 0 obj << /Type /Pages /Kids [3 0 R] /Count 1 >> endobj
3 0 obj << /Type /Page /Parent 2 0 R /MediaBox [0 0 300 300]
/Annots [<< /Type /Annot /Subtype /Link /Rect [0 240 300 300]
/A << /S /URI /URI (https://example.com/plan) >> >>
<< /Type /Annot /Subtype /Link /Rect [0 0 300 60]
/A << /S /URI /URI (mailto:ada@example.com) >> >>]
/Contents 4 0 R /Resources << /Font << /F 5 0 R >> >> >> endobj
4 0 obj << /Length 36 >> stream
BT /F 24 Tf 20 200 Td (Plan) Tj ET
endstream endobj
5 0 obj << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> endobj
trailer << /Root 1 0 R /Size 6 >>
%%EOF
`,
  guide: `# Guide\n\nSee [the code](app.ts). ![](${url}/md) <img src="${url}/md">\n`,
  wireframe: `<h1>Home</h1><img src="${url}/html">`,
});

/**
 * Holds the path of each request received, such as "/svg" or "/md", which tells which document
 * sent it. Nothing empties the list between tests.
 */
const calls: string[] = [];
/**
 * One server object serves the whole file: it listens again before each test and is closed after
 * it. It ends each response at once, so a document that does call isn't kept waiting.
 */
const listener = createServer(({ url = '' }, response) => {
  calls.push(url);
  response.end();
});
/**
 * Assigned again before each test, because the addresses inside contain the port of the server.
 */
let documents: ReturnType<typeof documentsThatCall>;

let working: WorkingApplication;
let page: Page;

// The order matters: the port is known only once the server listens, the documents need the port,
// and the callback that fills the project needs the documents.
beforeEach(async () => {
  // Port 0 lets the operating system pick a free port, so parallel test runs don't collide.
  await new Promise<void>((listens) => listener.listen(0, '127.0.0.1', listens));
  documents = documentsThatCall(`http://127.0.0.1:${(listener.address() as AddressInfo).port}`);
  working = await WorkingApplication.start(async (project) => {
    await makeRepository(project);
    await commitFile(project, 'logo.svg', documents.picture(120));
    await commitFile(project, 'plan.pdf', documents.pdf);
    await commitFile(project, 'app.ts', 'export const answer = 42;\n');
    await commitFile(project, 'guide.md', documents.guide);
  });
  ({ page } = working);
  await page.emulateMedia({ reducedMotion: 'reduce' });
});
afterEach(async () => {
  listener.close();
  await working.stop();
});

/**
 * A function rather than a constant, because the page is replaced before each test. The locator it
 * returns is evaluated only when it is used.
 */
const panel = () => page.locator('.right-rail__slot');
const openFiles = () => panel().getByRole('group', { name: 'Open files' });
/**
 * Takes the first match, because Playwright refuses to act on a locator that matches several
 * elements, and an answer may mention a file more than once.
 */
const link = (name: string) => page.locator('.answer-stream a', { hasText: name }).first();

/** Clicks an element in the panel, and checks that the keyboard shortcut for searching works there. */
async function searchFrom(place: Locator) {
  const search = page.getByRole('dialog');
  await eventually(async () => {
    // Clicks only if the previous attempt hasn't opened the dialog, because the dialog covers the element.
    if (!(await search.isVisible())) {
      // The click moves the focus into the element, so that the shortcut is pressed there and not
      // in the surrounding page. The short timeout leaves time for further attempts.
      await place.click({ timeout: 1000 });
      await page.keyboard.press('Control+g');
    }
    await search.waitFor({ timeout: 5000 });
  });
  await page.keyboard.press('Escape');
  // Waits until the dialog is gone, because it would otherwise receive the clicks and keys that
  // the caller sends next.
  await search.waitFor({ state: 'detached', ...WAIT });
}

/** Selects and copies everything, using a keyboard layout without Latin letters. */
async function copyAll(): Promise<string> {
  // Sends the key events through the DevTools protocol, which allows the typed character and the
  // physical key to differ.
  const session = await page.context().newCDPSession(page);
  // Each string is taken apart into two characters: the one that the layout produces and the Latin
  // letter of the physical key. The second string thus gives a Cyrillic character with the code
  // "KeyC" and the key code 67.
  for (const [key, letter] of ['aA', 'сC']) {
    const press = { key, code: `Key${letter}`, windowsVirtualKeyCode: letter?.charCodeAt(0) };
    // Modifier 2 stands for the Control key. A raw key press triggers shortcuts without also
    // entering a character.
    await session.send('Input.dispatchKeyEvent', { ...press, type: 'rawKeyDown', modifiers: 2 });
    await session.send('Input.dispatchKeyEvent', { ...press, type: 'keyUp', modifiers: 2 });
  }
  await session.detach();
  // Returns whatever the clipboard holds, which is older content if copying hasn't worked yet.
  // Callers therefore repeat the whole step until the expected text arrives.
  return page.evaluate<string>('navigator.clipboard.readText()');
}

const openChat = (id: string) => showChat(page, id);

it('the side panel shows files from an answer, updates them when they change, and restores them with the chat', async () => {
  const chat = await working.newChat();
  const other = await working.newChat();
  await openChat(chat);
  const files = ['app.ts', 'logo.svg', 'plan.pdf', 'guide.md'];
  const wireframe = `wireframe Home: ${documents.wireframe}`;
  // Gives a single prompt of the form "read app.ts then read logo.svg then ... then wireframe
  // Home: ...", so one answer contains the links to all four files and the wireframe.
  await sendPrompt(page, [...files.map((name) => `read ${name}`), wireframe].join(' then '));
  const card = page.getByRole('button', { name: /Open preview/ });
  await card.waitFor(WAIT);
  await page.getByRole('button', { name: 'Send message' }).waitFor(WAIT);
  const folder = await working.getChatFolder(chat);

  await link('app.ts').press('Enter', WAIT);
  await panel().getByText('42').waitFor(WAIT);
  // Changes the file directly on the disk. The panel has to notice this by itself, as nothing is
  // clicked before the new number is expected.
  await writeFile(join(folder, 'app.ts'), 'export const answer = 43;\n');
  await panel().getByText('43').waitFor(WAIT);

  await panel().getByRole('button', { name: 'Open side panel tab' }).press('Enter');
  await link('logo.svg').press('Enter');
  await panel().getByAltText('logo.svg').waitFor(WAIT);
  // Reads the width stored in the image itself and not the displayed width, which depends on the
  // layout. It goes from 120 to 150 once the changed file has been loaded.
  const width = () =>
    panel()
      .locator('img[alt="logo.svg"]')
      .evaluate((image) => (image as unknown as { naturalWidth: number }).naturalWidth);
  await eventually(async () => expect(await width()).toBe(120));
  await writeFile(join(folder, 'logo.svg'), documents.picture(150));
  await eventually(async () => expect(await width()).toBe(150));
  // The flag stays undefined unless the script in the picture has reached the page. This is
  // checked after both versions of the picture have been displayed.
  expect(await page.evaluate('window.isHarmed')).toBeUndefined();

  await link('plan.pdf').press('Enter');
  await searchFrom(panel().getByTitle('PDF preview of plan.pdf'));
  // Repeats the click together with the copying, because the text can be selected only when the
  // document has been rendered and has the focus.
  await eventually(async () => {
    await panel().getByTitle('PDF preview of plan.pdf').click();
    expect(await copyAll()).toBe('Plan');
  });
  // The web link covers the top fifth of the PDF page, from 240 to 300 of 300 units, and the mail
  // link the bottom fifth. Both span the full width, so only the height of a click decides which
  // one is hit. A different size or zoom of the preview can move these fixed positions off the
  // links.
  for (const button of ['left', 'middle'] as const) {
    const top = { x: 200, y: 80 };
    await panel().getByTitle('PDF preview of plan.pdf').click({ button, position: top });
    expect(await working.application.openedAddress()).toBe('https://example.com/plan');
  }
  await panel()
    .getByTitle('PDF preview of plan.pdf')
    .click({ position: { x: 200, y: 430 } });
  expect(await working.application.openedAddress()).toBe('mailto:ada@example.com');

  await link('guide.md').press('Enter');
  // The guide refers to the file by a relative path. Following it must show the file in the panel
  // with its current content, hence 43 and not the committed 42.
  await panel().getByRole('link', { name: 'the code' }).press('Enter', WAIT);
  await panel().getByText('43').waitFor(WAIT);

  await card.press('Enter');
  await panel().getByText('wireframes/home.html · revision 1').waitFor(WAIT);
  // The loading text has to be gone before the wireframe is clicked, or the click and the keys
  // could come too early.
  await panel()
    .getByText('Loading wireframe preview...')
    .waitFor({ state: 'detached', ...WAIT });
  await searchFrom(page.locator('guest-page-view'));
  await page.locator('guest-page-view').click();
  await eventually(async () => expect(await copyAll()).toBe('Home\n'));
  // Checked only now, when the picture, the PDF, the guide and the wireframe have all been
  // displayed and had the chance to send a request.
  expect(calls).toEqual([]);
  // The files appear in the order in which they were first opened. "app.ts" is listed once,
  // although it was opened from the answer and again from the guide.
  const opened = ['app.ts', 'logo.svg', 'plan.pdf', 'guide.md', 'Home'];
  // The locator matches one group, whose text holds all names separated by line breaks. The
  // expected value is therefore an array with a single string.
  const hasAllOpen = () =>
    eventually(async () => expect(await openFiles().allInnerTexts()).toEqual([opened.join('\n')]));
  await hasAllOpen();

  await openChat(other);
  // The other chat has no open files, so the panel must disappear and not carry over the tabs of
  // the first chat.
  await eventually(async () => expect(await panel().isVisible()).toBe(false));
  await openChat(chat);
  await hasAllOpen();
});

it('the side panel can be used with the keyboard, and has no serious accessibility problem in either theme', async () => {
  await openChat(await working.newChat());
  await page.getByRole('button', { name: 'Open side panel' }).press('Enter', WAIT);
  await panel()
    .getByRole('button', { name: /^Files/ })
    .press('Enter');
  await panel().getByText('No files open yet').waitFor(WAIT);
  // The focused button has disappeared, so the focus must have moved to the "Files" tab.
  await panel().locator('[role="tab"]:focus', { hasText: 'Files' }).waitFor(WAIT);
  for (const theme of ['light', 'dark']) {
    await page.evaluate(
      `for (const { dataset } of [document.documentElement, document.body]) dataset.theme = '${theme}'`,
    );
    expect(await findSeriousAccessibilityProblems(page)).toEqual([]);
  }

  // A hidden panel has no bounding box and counts as having a width of 0.
  const widthOf = async () => (await panel().boundingBox())?.width ?? 0;
  const before = await widthOf();
  await panel().getByRole('button', { name: 'Resize panel' }).press('ArrowRight');
  // The panel is on the right, so moving its edge to the right makes it narrower, by 16 pixels for
  // each key press: 500 would become 484.
  await eventually(async () => expect(await widthOf()).toBe(before - 16));
  await panel().getByRole('button', { name: 'Full screen panel' }).press('Enter');
  await eventually(async () => expect(await widthOf()).toBeGreaterThan(before + 100));
  expect(await page.getByRole('textbox', { name: 'Message' }).isVisible()).toBe(true);
  await page.keyboard.press('Control+b');
  await page.getByRole('button', { name: 'Show sidebar' }).waitFor(WAIT);
  await page.keyboard.press('Control+b');
  await page.keyboard.press('Control+g');
  await page.getByRole('dialog').waitFor(WAIT);
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached', ...WAIT });
  // The first Escape may close only the search dialog. Full-screen mode has to survive it and end
  // with the second Escape, which must bring back the resized width and not the initial one.
  expect(await widthOf()).toBeGreaterThan(before + 100);
  await page.keyboard.press('Escape');
  await eventually(async () => expect(await widthOf()).toBe(before - 16));

  // Tries a different key on each of the two tabs. The panel has to disappear when the last tab is
  // closed.
  await panel().getByRole('tab', { name: 'Files' }).press('Control+w');
  await panel().getByRole('tab', { name: 'Open New Tab' }).press('Delete');
  await eventually(async () => expect(await panel().isVisible()).toBe(false));

  // Makes the agent hand over a document. It must open without a click by the user.
  await sendPrompt(page, 'use hand_over_document {"file_path": "guide.md"}');
  await panel().getByRole('heading', { name: 'Guide' }).waitFor(WAIT);
});

it('the side panel fits into a narrow window in full-screen mode, however many tabs are open', async () => {
  await openChat(await working.newChat());
  // Makes the window too small for a new chat. It must be possible to scroll to the message field.
  await page.setViewportSize({ width: 640, height: 450 });
  await page.getByRole('textbox', { name: 'Message' }).click(WAIT);
  await page.setViewportSize({ width: 1200, height: 800 });

  await page.getByRole('button', { name: 'Open side panel' }).press('Enter', WAIT);
  // Each round opens one page and then another tab, from which the next round chooses its page.
  // The tabs pile up this way and compete with the buttons for space.
  for (const name of [/^Changes/, /^Tasks/, /^Files/, /^Publish/, /^Background/]) {
    await panel().getByRole('button', { name }).press('Enter');
    await panel().getByRole('button', { name: 'Open side panel tab' }).press('Enter');
  }
  await page.setViewportSize({ width: 900, height: 700 });
  await panel().getByRole('button', { name: 'Full screen panel' }).press('Enter');
  await eventually(async () => {
    const box = await panel().getByRole('button', { name: 'Exit full screen' }).boundingBox();
    // Adds the left edge and the width to get the right edge, which has to lie within the window:
    // 860 + 28 = 888 would fit into 900.
    expect((box?.x ?? 900) + (box?.width ?? 0)).toBeLessThanOrEqual(900);
  });
});

it("the side panel covers the chat if there isn't enough room for both, and can be closed again", async () => {
  await openChat(await working.newChat());
  await page.setViewportSize({ width: 640, height: 600 });
  const message = page.getByRole('textbox', { name: 'Message' });
  // Goes through the same steps with the sidebar open and then folded, since folding it frees
  // space but not enough to show the chat beside the panel.
  for (const isSidebarFolded of [false, true]) {
    if (isSidebarFolded) await page.getByRole('button', { name: 'Collapse sidebar' }).click(WAIT);
    await page.getByRole('button', { name: 'Open side panel' }).click(WAIT);
    await panel().getByRole('button', { name: 'Full screen panel' }).waitFor(WAIT);
    await message.waitFor({ state: 'hidden', ...WAIT });
    await page.getByRole('button', { name: 'Hide side panel' }).click(WAIT);
    // Playwright clicks only an element that is visible and not covered, so this also proves that
    // the chat is usable again.
    await message.click(WAIT);
  }

  // Opens a new chat. It must be possible to type there, even if the side panel was left open.
  await page.keyboard.press('Control+n');
  await page.getByRole('heading', { name: /you want to build/ }).waitFor(WAIT);
  await page.getByRole('button', { name: 'Open side panel' }).click(WAIT);
  await message.waitFor({ state: 'hidden', ...WAIT });
  await page.keyboard.press('Control+n');
  await message.click(WAIT);
});
