import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { buildShellProgram, ShellProgram } from './shell-fixture';
import { STEP_TIMEOUT_MS } from './step-timeout';

let folder: string;
let program: ShellProgram;
let driver: Browser;
let page: Page;

beforeAll(async () => {
  folder = await buildShellProgram();
  program = await ShellProgram.start(folder, { env: { TEST_DEBUGGING_PORT: 'yes' } });
  await program.next('ready');
  driver = await program.connectPlaywright();
  page = driver.contexts()[0]?.pages()[0] as Page;
  page.setDefaultTimeout(STEP_TIMEOUT_MS);
  await page.evaluate(`document.body.insertAdjacentHTML('afterbegin',
    '<p id="words">Words</p><input id="field" value="old"><button id="plain">Plain</button>')`);
});

afterAll(async () => {
  await driver?.close();
  await program?.stop();
  await removeFolderWithRetries(folder);
});

it('the window disables browser shortcuts such as printing, but not editing shortcuts such as copy and paste', async () => {
  const isPrevented = ([keys, letter]: [keys: string, letter?: string]) => {
    const key = keys.replace(/^(Control\+|Shift\+)*/, '');
    const press = {
      key,
      keyCode: (letter ?? (/^[A-Z]$/.test(key) ? key : '\0')).charCodeAt(0),
      ctrlKey: keys.includes('Control+'),
      shiftKey: keys.includes('Shift+'),
      bubbles: true,
      cancelable: true,
    };
    const event = `new KeyboardEvent('keydown', ${JSON.stringify(press)})`;
    return page.evaluate(`!document.body.dispatchEvent(${event})`);
  };
  const browser: [string, string?][] = [
    ...['P', 'F', 'S', 'H', 'U', '+', 'Shift+I'].map((key): [string] => [`Control+${key}`]),
    ['Control+р', 'H'] as [string, string],
    ['F1'] as [string],
    ['F12'] as [string],
    ['Shift+Escape'],
  ];
  const application: [string, string?][] = [
    ...['A', 'C', 'V', 'X', 'Z', 'Shift+Z', 'ArrowLeft'].map((key): [string] => [`Control+${key}`]),
    ['Control+с', 'C'] as [string, string],
    ['F11'] as [string],
    ['Shift+F10'] as [string],
    ['Escape'] as [string],
    ['P'] as [string],
  ];
  for (const keys of browser) expect([keys, await isPrevented(keys)]).toEqual([keys, true]);
  for (const keys of application) expect([keys, await isPrevented(keys)]).toEqual([keys, false]);
});

it("the browser's own shortcuts and zoom are disabled, but the page still receives the key events", async () => {
  await page.evaluate(`
    addEventListener('keydown', ({ key }) => document.body.setAttribute('data-key', key));
    addEventListener('wheel', (event) => {
      setTimeout(() => document.body.setAttribute('data-held', String(event.defaultPrevented)));
    });`);
  await page.keyboard.press('Control+f');
  expect(await page.getAttribute('body', 'data-key')).toBe('f');
  await page.hover('#words');
  for (const isZoom of [true, false]) {
    if (isZoom) await page.keyboard.down('Control');
    // Waits for the next frame, because the browser ignores a new wheel listener until then.
    await page.evaluate(
      'new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))',
    );
    await page.mouse.wheel(0, 10);
    await expect.poll(() => page.getAttribute('body', 'data-held')).toBe(String(isZoom));
    if (isZoom) await page.keyboard.up('Control');
  }
});

it('the page receives no input while a dialog covers it', async () => {
  await page.evaluate(`
    globalThis.acts = [];
    for (const name of ['pointerdown', 'click', 'keydown', 'input'])
      addEventListener(name, () => acts.push(name), true);`);
  const act = async () => {
    const { x = 0, y = 0 } = (await page.locator('#field').boundingBox()) ?? {};
    await page.mouse.click(x + 5, y + 5);
    await page.keyboard.press('a');
    return page.evaluate('acts.splice(0)');
  };
  await program.runCommand({ name: 'cover', isCovered: true });
  expect(await act()).toEqual([]);
  await program.runCommand({ name: 'cover', isCovered: false });
  expect(await act()).toEqual(['pointerdown', 'click', 'keydown', 'input']);
});

it("files can't be dropped into the window, and links and images can't be dragged out of it", async () => {
  const held = await page.evaluate(`(() => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(['text'], 'file.txt'));
    const isHeld = (selector, name) => !document.querySelector(selector).dispatchEvent(
      new DragEvent(name, { dataTransfer, bubbles: true, cancelable: true }));
    return [isHeld('#field', 'dragover'), isHeld('#field', 'drop'), isHeld('a', 'dragstart'),
      isHeld('#words', 'dragstart')];
  })()`);
  expect(held).toEqual([true, true, true, false]);
});

it('the context menu is only displayed for text, and can copy and paste it', async () => {
  const rightClick = (id: string) => page.click(id, { button: 'right', position: { x: 10, y: 8 } });
  const menu = page.getByRole('menu');
  await rightClick('#plain');
  expect(await menu.count()).toBe(0);

  await page.dblclick('#words', { position: { x: 10, y: 8 } });
  await rightClick('#words');
  await menu.waitFor();
  for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key);
  expect(await menu.count()).toBe(0);

  await page.evaluate(`document.documentElement.style.userSelect = 'none'`);
  await page.mouse.click(600, 500);
  expect(await page.evaluate('String(getSelection())')).toBe('');

  // Selects a word in the field and opens the menu. The selection must be kept, so that the pasted text replaces it.
  await page.dblclick('#field', { position: { x: 10, y: 8 } });
  await rightClick('#field');
  await menu.waitFor();
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter']) {
    await page.keyboard.press(key);
  }
  await expect.poll(() => page.inputValue('#field')).toBe('Words');
});

it('if Chromium opens an additional window, the window is closed immediately and its address is passed to the application', async () => {
  const url = 'https://search.example/?q=Words';
  const session = await driver.newBrowserCDPSession();
  await session.send('Target.createTarget', { url, newWindow: true });
  expect(await program.next('new-window')).toBe(url);
  await expect.poll(() => driver.contexts()[0]?.pages().length).toBe(1);
});

it('the window keeps the size that the user gives it, down to the minimum size', async () => {
  await program.runCommand({ name: 'fix-size' });
  const session = await page.context().newCDPSession(page);
  const { windowId } = await session.send('Browser.getWindowForTarget');
  const resize = (width: number, height: number) =>
    session.send('Browser.setWindowBounds', { windowId, bounds: { width, height } });
  const width = () => page.evaluate('innerWidth');
  await resize(900, 650);
  await expect.poll(width).toBe(900);
  await resize(700, 650);
  await expect.poll(width).toBe(800);
});

it('Ctrl-R reloads the window even if a frame with its own process has the focus', async () => {
  await page.evaluate(`document.body.insertAdjacentHTML('beforeend',
    '<iframe sandbox="allow-scripts" src="/frame.html"></iframe>')`);
  const frame = page.frameLocator('iframe').last();
  await frame.locator('html').click();
  // This empty listener keeps Playwright from answering the dialog that asks whether to leave the page.
  page.on('dialog', () => {});
  await page.keyboard.press('Control+r');
  await page.locator('#field').waitFor({ state: 'detached' });
});
