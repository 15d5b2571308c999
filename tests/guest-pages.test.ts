/*
 * Tests web pages embedded in the application's window, using the built program, a real browser
 * and local servers. Control takes three paths: runCommand executes scripts in the main process,
 * ask evaluates scripts in an embedded page through it, and Playwright sends real mouse and
 * keyboard input to the window. The first and third groups share one program among their tests, so
 * a test has to leave the page as the next one expects it. Since effects cross process borders,
 * most checks are repeated until they succeed.
 */
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, readFile, symlink, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Browser, Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { eventually } from './eventually';
import { buildGuestProgram, type Site, serveSite } from './guest-fixture';
import { ShellProgram } from './shell-fixture';

/**
 * The elements have fixed positions because the tests click at coordinates: the field at top 50 is
 * hit by a click at y 60. Moving an element means changing those clicks too. Several handlers
 * write their result into the title or the element's text, where ask can read it.
 */
const FORM = `<!doctype html><title>Form</title>
<style>
  body { margin: 0; height: 4000px; }
  body > * { position: absolute; left: 10px; margin: 0; }
</style>
<button id="button" style="top: 10px" onclick="this.textContent = event.isTrusted">Press</button>
<input id="field" style="top: 50px">
<a href="/next" style="top: 90px">Link</a>
<a href="/blank" target="_blank" style="top: 120px">New tab</a>
<form action="/post" method="post" target="_blank" style="top: 150px"><button>Post</button></form>
<select id="choice" style="top: 190px; width: 200px" onchange="document.title = value">
  <option>one</option><option disabled>two</option><option>three</option>
</select>
<button style="top: 230px" onclick="document.title = confirm('Sure?')">Ask</button>
<button style="top: 270px" onclick="open('/popup', '', 'width=100,height=100')">Popup</button>
<input id="day" type="date" value="2030-05-06" style="top: 310px"
  onchange="document.title = value">
<input id="files" type="file" multiple style="top: 350px">
<button style="top: 390px"
  onclick="open('', '', 'width=100,height=100'); document.title = 'opened'">Empty popup</button>
<a href="tel:123" style="top: 430px">Call</a>
<a href="/call" style="top: 460px">Call by a site</a>
<button style="top: 490px"
  onclick="this.insertAdjacentHTML('afterend', '<iframe src=tel:123 width=0 height=0></iframe>')">
  Call by a frame</button>
<input id="fruit" list="fruits" style="top: 550px">
<datalist id="fruits"><option>apple</option><option label="small">apricot</option><option>banana</option></datalist>
<button style="top: 520px"
  onclick="this.insertAdjacentHTML('afterend', '<embed src=tel:123 width=0 height=0>')">
  Call by an embedded document</button>`;

/**
 * The controls are 20 px high and start at 0, 40, 80 and 120, so clicks at 10, 50, 90 and 130 hit
 * them. Copying the host name shows which site the frame came from, and the select box reports its
 * value to the parent page.
 */
const FRAMED = `<style>body > * { position: absolute; left: 0; height: 20px; margin: 0; }</style>
<button style="top: 0" onclick="navigator.clipboard.writeText(location.hostname)">Copy</button>
<button style="top: 40px" onclick="navigator.mediaDevices.getUserMedia({ video: true })">Look</button>
<button style="top: 80px" onclick="open('/popup', '', 'width=100,height=100')">Popup</button>
<select style="top: 120px" onchange="parent.postMessage(value, '*')">
  <option>one</option><option>two</option><option>three</option>
</select>`;

/** A document with one empty page. */
const PDF = `%PDF-1.4
1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj
2 0 obj << /Type /Pages /Kids [3 0 R] /Count 1 >> endobj
3 0 obj << /Type /Page /Parent 2 0 R /MediaBox [0 0 300 300] >> endobj
trailer << /Root 1 0 R >>`;

/** Starts a worker, a shared worker and an audio worklet. */
const WORK = `(async () => {
  const hears = (port) => new Promise((resolve) => { port.onmessage = ({ data }) => resolve(data); });
  const module = (text) => URL.createObjectURL(new Blob([text], { type: 'text/javascript' }));
  const worker = hears(new Worker(module('postMessage("worker")')));
  const shared = hears(new SharedWorker(module('onconnect = ({ ports }) => ports[0].postMessage("shared")')).port);
  await new OfflineAudioContext(1, 128, 44100).audioWorklet.addModule(module(''));
  return [await worker, await shared].join();
})()`;

/**
 * Sent without ending the response, so the title is already known while the page is still loading.
 */
const ENDLESS = '<title>Endless</title><p>It goes on.';

let folder: string;
let site: Site;
/**
 * Programs and browser connections are collected here when they are created, so that afterAll can
 * end them even if a test has failed.
 */
const started: ShellProgram[] = [];
const drivers: Browser[] = [];

/**
 * Passing the data folder of an earlier program starts a new one with the same stored data.
 * Returns after the program has reported "ready", because commands need its window.
 */
async function start(userDataFolder?: string): Promise<ShellProgram> {
  const program = await ShellProgram.start(folder, {
    interfaceFolder: 'guest-program',
    userDataFolder,
    env: { TEST_DEBUGGING_PORT: 'yes', XDG_CONFIG_HOME: tmpdir(), XDG_CACHE_HOME: '' },
  });
  started.push(program);
  await program.next('ready');
  return program;
}

async function addGuest(program: ShellProgram, partition: string): Promise<void> {
  // The text is quoted twice: the partition for the call in the window's page, and then the whole
  // call for the script in the main process. With "void", evaluate doesn't wait for the page's
  // promise; the "attached" event marks the end instead.
  const call = `void addGuest(${JSON.stringify(partition)})`;
  await program.runCommand({ script: `await contents.evaluate(${JSON.stringify(call)})` });
  await program.next('attached');
}

/**
 * Evaluates a script in an embedded page and returns the value of its last expression. The guest
 * is chosen by its index in the order of embedding, so 0 is the first one.
 */
const ask = <Result = unknown>(program: ShellProgram, script: string, guest = 0) =>
  program.runCommand<Result>({
    script: `return guests[${guest}].evaluate(${JSON.stringify(script)})`,
  });

/** Returns the page of the window. Its mouse and keyboard create real input events. */
async function driveWindow(program: ShellProgram): Promise<Page> {
  const driver = await program.connectPlaywright();
  drivers.push(driver);
  const page = driver.contexts()[0]?.pages()[0];
  if (!page) throw new Error('The window is missing.');
  return page;
}

/** Waits until a list or dialog is displayed above the embedded page, because the window ignores keys until then. */
async function takesKeys(page: Page, role: 'listbox' | 'alertdialog'): Promise<void> {
  await eventually(async () => expect(await rolesIn(page)).toContain(role));
}

async function rolesIn(page: Page): Promise<unknown[]> {
  // Reads the accessibility tree through the DevTools protocol, because lists and dialogs above
  // the embedded page are recognized by their roles. The session is detached after each reading,
  // as this function is called repeatedly while waiting.
  const session = await page.context().newCDPSession(page);
  const { nodes } = await session.send('Accessibility.getFullAXTree');
  await session.detach();
  return nodes.filter((node) => !node.ignored).map((node) => node.role?.value);
}

beforeAll(async () => {
  folder = await buildGuestProgram();
  site = await serveSite({
    '/': FORM,
    '/next': '<title>Next</title>',
    '/after': 'After',
    '/asks': "<script>document.title = confirm('Begin?')</script>",
    '/framed': FRAMED,
    '/works': `<script>${WORK}.then((works) => parent.postMessage(works, '*'))</script>`,
    '/cookie': 'A cookie.',
    '/file': 'A file.',
    '/plan.pdf': PDF,
  });
});

afterAll(async () => {
  // Disconnects from the browsers before the programs stop, and deletes the built program last,
  // when nothing runs from it.
  await Promise.all(drivers.map((driver) => driver.close()));
  await Promise.all(started.map((program) => program.stop()));
  site.close();
  await removeFolderWithRetries(folder);
});

describe('a web page embedded in the window', () => {
  let program: ShellProgram;
  let page: Page;

  // One program serves this whole group. The tests therefore depend on their order and on the form
  // being loaded again after a test has left it.
  beforeAll(async () => {
    program = await start();
    await addGuest(program, 'persist:form');
    await program.runCommand({ script: `await guests[0].load('${site.origin}/')` });
    page = await driveWindow(program);
  });

  it('receives clicks, scrolling and typed text', async () => {
    // The button displays event.isTrusted, so "true" proves that the click arrived as real input
    // and not as an event made by a script.
    await page.mouse.click(20, 20);
    await eventually(async () => expect(await ask(program, 'button.textContent')).toBe('true'));

    await page.mouse.click(30, 60);
    await page.keyboard.type('Grüße, 世界');
    await eventually(async () => expect(await ask(program, 'field.value')).toBe('Grüße, 世界'));
    // The window's own page counts the keys it hears. Zero means that typing into the embedded
    // page doesn't trigger anything in the window.
    expect(await program.runCommand({ script: `return contents.evaluate('keysHeard')` })).toBe(0);

    await page.mouse.wheel(0, 300);
    await eventually(async () => expect(await ask(program, 'scrollY')).toBe(300));
    // Scrolls back, because the following tests click at positions measured from the top of the
    // page.
    await ask(program, 'scrollTo(0, 0)');
  });

  it('receives text that an input method composes', async () => {
    const method = await page.context().newCDPSession(page);
    // Marks the field when a composition ends, so the test can tell committed text from text that
    // is still being composed.
    await ask(
      program,
      `field.value = ''; field.addEventListener('compositionend', () => { field.dataset.composed = 'yes' })`,
    );
    await page.mouse.click(30, 60);
    await method.send('Input.imeSetComposition', {
      text: 'にほん',
      selectionStart: 3,
      selectionEnd: 3,
    });
    await eventually(async () => expect(await ask(program, 'field.value')).toBe('にほん'));
    // Commits different text than was composed. The field must contain just the new text, which
    // shows that it replaced the composed characters.
    await method.send('Input.insertText', { text: '日本' });
    await eventually(async () =>
      expect(await ask(program, '[field.value, field.dataset.composed]')).toEqual(['日本', 'yes']),
    );
    // Restores the text that the next test cuts from the field.
    await ask(program, `field.value = 'Grüße, 世界'`);
  });

  it('uses the same clipboard as the window', async () => {
    await page.mouse.click(30, 60);
    await page.keyboard.press('Control+a');
    // Cutting in the embedded page and reading in the window checks one direction. Writing in the
    // window and pasting into the page checks the other.
    await page.keyboard.press('Control+x');
    await eventually(async () =>
      expect(await page.evaluate('navigator.clipboard.readText()')).toBe('Grüße, 世界'),
    );
    await page.evaluate(`navigator.clipboard.writeText('from outside')`);
    await page.keyboard.press('Control+v');
    await eventually(async () => expect(await ask(program, 'field.value')).toBe('from outside'));
  });

  it('can write to the clipboard after a click by the user, but never read it', async () => {
    // If writing were refused, the handler would open an alert instead of failing silently.
    await ask(
      program,
      `field.onclick = () => navigator.clipboard.writeText('by a button').catch(alert)`,
    );
    await page.mouse.click(30, 60);
    await eventually(async () =>
      expect(await page.evaluate('navigator.clipboard.readText()')).toBe('by a button'),
    );
    // Turns the rejection into the error's name, so that the refusal can be compared as a plain
    // value.
    const read = `navigator.clipboard.readText().catch(({ name }) => name)`;
    expect(await ask(program, read)).toBe('NotAllowedError');
    const mayUse = (name: string) =>
      ask(program, `navigator.permissions.query({ name: '${name}' }).then(({ state }) => state)`);
    expect(await mayUse('clipboard-write')).toBe('granted');
    expect(await mayUse('clipboard-read')).toBe('denied');
    await ask(program, `field.onclick = null; field.value = 'from outside'`);
  });

  it('is drawn completely in full-screen mode and after it', async () => {
    await ask(program, `document.documentElement.style.background = 'red'`);
    // This spot lies inside the embedded page, which is 1200 by 800 px. The spot used for white,
    // at 1250 and 850, lies outside it, so the two differ once the red background is drawn.
    const corner = async () =>
      (await page.screenshot({ clip: { x: 1100, y: 700, width: 20, height: 20 } })).toString('hex');
    const white = (
      await page.screenshot({ clip: { x: 1250, y: 850, width: 20, height: 20 } })
    ).toString('hex');
    await eventually(async () => expect(await corner()).not.toBe(white));
    const red = await corner();
    // The same click handler enters full-screen mode the first time and leaves it the second time,
    // which matches the two rounds of the loop below.
    await ask(
      program,
      `field.onclick = () => document.fullscreenElement ? document.exitFullscreen() : document.documentElement.requestFullscreen()`,
    );
    for (const isFull of [true, false]) {
      await page.mouse.click(30, 60);
      await eventually(async () =>
        expect(await ask(program, 'document.fullscreenElement !== null')).toBe(isFull),
      );
      // Compares with the red seen before. An area that isn't drawn after the change of size would
      // give a different picture.
      await eventually(async () => expect(await corner()).toBe(red));
    }
    await ask(program, `field.onclick = null; document.documentElement.style.background = ''`);
  });

  it('leaves full-screen mode and pointer lock on Escape, without receiving the key', async () => {
    // Records keys and changes of both modes in one list, so the test sees their order and also an
    // Escape that shouldn't have arrived.
    await ask(
      program,
      `heard = []; onkeydown = ({ key }) => heard.push(key);
      document.onfullscreenchange = () => heard.push(document.fullscreenElement?.id ?? 'left');
      document.onpointerlockchange = () => heard.push(document.pointerLockElement?.id ?? 'left');`,
    );
    // Taking the entries out with splice means that each check sees what happened since the
    // previous one. A comparison with the complete list also detects extra entries.
    const hears = (what: string[]) =>
      eventually(async () => expect(await ask(program, 'heard.splice(0)')).toEqual(what));
    // Both modes go through the same steps: the click must report the field as the holder, and
    // Escape must report just "left", without the key.
    for (const hold of ['requestFullscreen', 'requestPointerLock']) {
      await ask(program, `field.onclick = () => { field.${hold}(); }; null`);
      await page.mouse.click(30, 60);
      await hears(['field']);
      await page.keyboard.press('Escape');
      await hears(['left']);
    }
    // Now that neither mode is active, the same key has to reach the page.
    await page.keyboard.press('Escape');
    await hears(['Escape']);
    await ask(program, 'field.onclick = onkeydown = null');
  });

  it('lets the user choose an option of a select box', async () => {
    await page.mouse.click(40, 200);
    await takesKeys(page, 'listbox');
    // The second option is disabled, so one step down from "one" leads to "three". The title is
    // checked too, because it changes only if the page gets the change event.
    await page.keyboard.press('ArrowDown');
    await page.keyboard.press('Enter');
    await eventually(async () =>
      expect(await ask(program, '[choice.value, document.title]')).toEqual(['three', 'three']),
    );
  });

  it("shows suggestions for a text field without interrupting the user's typing", async () => {
    await page.mouse.click(30, 560);
    await takesKeys(page, 'listbox');
    // Of the three suggestions, "apple" and "apricot" contain the typed text and "banana" doesn't,
    // so two options remain.
    await page.keyboard.type('ap');
    const isOption = (role: unknown) => role === 'option';
    await eventually(async () => expect((await rolesIn(page)).filter(isOption)).toHaveLength(2));
    // The first press selects "apple", the second "apricot", and Enter takes it over.
    for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
    await eventually(async () => expect(await ask(program, 'fruit.value')).toBe('apricot'));
    // Removes the last letter of "apricot", which opens the list again. Typing "t" completes the
    // word and Enter confirms the shortened one; the list must close in both cases.
    for (const key of ['t', 'Enter']) {
      await page.keyboard.press('Backspace');
      await takesKeys(page, 'listbox');
      await page.keyboard.press(key);
      await eventually(async () => expect(await rolesIn(page)).not.toContain('listbox'));
    }
  });

  it("lets the user choose a date with the browser's date picker", async () => {
    // Reads the value together with the title, which the change event sets. Both must agree, so a
    // value that changed without an event isn't enough.
    const picked = () => ask(program, '[day.value, document.title]');
    // Repeats this until it succeeds. There is no event when the browser's date picker opens, and keys that come too
    // early have no effect.
    await eventually(async () => {
      // Starts each attempt from the same date. Otherwise, an attempt that had an effect too late
      // would shift the result of the next one by a day.
      await ask(program, `day.value = '2030-05-06'`);
      await page.mouse.click(30, 320);
      await page.keyboard.press('F4');
      await page.waitForTimeout(500);
      await page.keyboard.press('ArrowRight');
      await page.keyboard.press('Enter');
      await expect.poll(picked, { timeout: 3000 }).toEqual(['2030-05-07', '2030-05-07']);
    });
  });

  it("receives files that the user chooses in the system's dialog or drops on it", async () => {
    const programs = await mkdtemp(join(tmpdir(), 'dialogs-'));
    const chosen = [join(programs, 'one.txt'), join(programs, 'two.txt')];
    await Promise.all(chosen.map((path) => writeFile(path, 'text')));
    await writeFile(join(programs, 'zenity'), `#!/bin/sh\necho '${chosen.join('//')}'\n`, {
      mode: 0o755,
    });
    await program.runCommand({
      script: `process.env.DISPLAY = ':0'; process.env.PATH = '${programs}:' + process.env.PATH`,
    });
    await page.mouse.click(30, 360);
    await eventually(async () =>
      expect(await ask(program, '[...files.files].map(({ name }) => name)')).toEqual([
        'one.txt',
        'two.txt',
      ]),
    );
    const desktop = await page.context().newCDPSession(page);
    // Drops only the second file. The result must be that file alone, which shows that dropping
    // replaces the earlier choice of two files.
    const data = { items: [], files: chosen.slice(1), dragOperationsMask: 1 };
    // A drop counts only after the drag has entered and moved over the target, so the three events
    // are sent in this order.
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await desktop.send('Input.dispatchDragEvent', { type, x: 30, y: 360, data });
    }
    await eventually(async () =>
      expect(await ask(program, '[...files.files].map(({ name }) => name)')).toEqual(['two.txt']),
    );
    await removeFolderWithRetries(programs);
  });

  it('waits until the user has answered its dialog', async () => {
    await page.mouse.click(20, 240);
    await takesKeys(page, 'alertdialog');
    // Enter accepts the question, so confirm returns true and the page writes that into its title.
    await page.keyboard.press('Enter');
    await eventually(async () => expect(await ask(program, 'document.title')).toBe('true'));
  });

  it('stays open if the user cancels the dialog that asks whether to leave the page', async () => {
    // Makes the main process leave the decision to the user when the page objects to being left.
    await program.runCommand({ script: `guests[0].onLeave(() => 'ask-user')` });
    // The page can open a `beforeunload` dialog only after it has received a click. Clicks made before the page is
    // drawn are lost, so repeats the click until one arrives.
    await eventually(async () => {
      await page.mouse.click(30, 60);
      expect(await ask(program, 'navigator.userActivation.hasBeenActive')).toBe(true);
    });
    await ask(program, 'void (onbeforeunload = (event) => event.preventDefault())');
    // Starts leaving without waiting for the result, because it isn't known until the dialog is
    // answered. The promise is kept in a global variable of the main process, and a second command
    // awaits it after the key press.
    const leave = async (way: string, key: string) => {
      await program.runCommand({
        script: `globalThis.leaving = guests[0].${way}.catch(() => {}); return`,
      });
      await takesKeys(page, 'alertdialog');
      await page.keyboard.press(key);
      return program.runCommand({ script: 'return [await leaving, guests[0].hasStayedOpen()]' });
    };
    // A cancelled load is rejected, and the catch turns this into undefined. The second value,
    // true, is what tells that the page stayed open.
    expect(await leave(`load('${site.origin}/after')`, 'Escape')).toEqual([undefined, true]);
    // Unlike load, leave reports the cancellation as its result, so the first value is false.
    expect(await leave('leave()', 'Escape')).toEqual([false, true]);
    // Makes the guest element inert, as the window does for a moment while the next page is loading.
    const setInert = (isInert: boolean) =>
      `await contents.evaluate('document.querySelector("guest-page").inert = ${isInert}');`;
    // Keeps the element inert until the dialog has opened and for 300 ms more. The dialog must
    // still accept keys afterwards, which the Escape below checks.
    await program.runCommand({
      script: `${setInert(true)}
        globalThis.leaving = guests[0].load('${site.origin}/after').catch(() => {});
        while (!guests[0].getDialogText()) await new Promise((resolve) => setTimeout(resolve, 20));
        await new Promise((resolve) => setTimeout(resolve, 300));
        ${setInert(false)}`,
    });
    await takesKeys(page, 'alertdialog');
    await page.keyboard.press('Escape');
    expect(
      await program.runCommand({ script: 'return [await leaving, guests[0].hasStayedOpen()]' }),
    ).toEqual([undefined, true]);
    expect(await ask(program, 'location.pathname')).toBe('/');
    // Enter agrees to leave, so hasStayedOpen is now false and the new path is loaded.
    expect(await leave(`load('${site.origin}/after')`, 'Enter')).toEqual([undefined, false]);
    expect(await ask(program, 'location.pathname')).toBe('/after');
    await program.runCommand({ script: `await guests[0].load('${site.origin}/')` });
  });

  it("doesn't take the keyboard focus from the rest of the window when the page opens a dialog", async () => {
    const inWindow = (script: string) =>
      program.runCommand({ script: `return contents.evaluate(${JSON.stringify(script)})` });
    await inWindow(
      `document.body.append(Object.assign(document.createElement('input'), { id: 'else' }))`,
    );
    await inWindow(`document.getElementById('else').focus()`);
    // The timer lets the evaluation return before confirm blocks the page. Called directly, it
    // would keep the command waiting for an answer.
    await ask(program, 'void setTimeout(() => (document.title = confirm("Delete it?")))');
    await takesKeys(page, 'alertdialog');
    // The focus is in the window's own input, so the letter must end up there although a dialog is
    // open above the embedded page.
    await page.keyboard.type('a');
    await page.keyboard.press('Enter');
    expect(await inWindow(`document.getElementById('else').value`)).toBe('a');
    await inWindow(`document.querySelector('guest-page').focus()`);

    await program.runCommand({ script: `await guests[0].load('${site.origin}/')` });
    // The title would be "true" or "false" if the dialog's answer had been written into this page.
    expect(await ask(program, 'document.title')).toBe('Form');
    // The first Tab reaches the button and the second the field, so the typed letter also proves
    // that the page has the keyboard focus after loading.
    await page.keyboard.press('Tab');
    await page.keyboard.press('Tab');
    await page.keyboard.type('b');
    await eventually(async () => expect(await ask(program, 'field.value')).toBe('b'));
    // Removes the extra input from the window, which the later tests share.
    await inWindow(`document.getElementById('else').remove()`);
  });

  it('opens its dialogs only after it has become visible', async () => {
    const see = (visibility: string) =>
      program.runCommand({
        script: `await contents.evaluate(
          "document.querySelector('guest-page').style.visibility = '${visibility}'; void 0")`,
      });
    // The load isn't awaited, because the page's script calls confirm while it is loading and the
    // load can't finish before the answer.
    await see('hidden');
    await program.runCommand({
      script: `void guests[0].load('${site.origin}/asks').catch(() => {})`,
    });
    await eventually(async () => expect(site.requests).toContain('GET /asks'));
    // Gives the page time to run its script while it is still hidden. The dialog is then expected
    // after the page becomes visible.
    await pause(300);
    await see('visible');
    await takesKeys(page, 'alertdialog');
    await page.keyboard.press('Enter');
    await eventually(async () => expect(await ask(program, 'document.title')).toBe('true'));
    await program.runCommand({ script: `await guests[0].load('${site.origin}/')` });
  });

  it('can open a pop-up window even if a script calls alert() before the pop-up has loaded', async () => {
    // The new window has no address yet when the script calls alert on it. The gesture flag makes
    // the call count as a user's action, which browsers require for pop-ups.
    await program.runCommand({
      script: `await guests[0].evaluate(
        "(() => { const asking = open(''); asking.alert('Paid?'); asking.location = '/popup'; })()",
        { userGesture: true })`,
    });
    const url = `${site.origin}/popup`;
    // The reported address must be the one assigned after the alert, not that of the empty
    // document.
    expect(await program.next('new-window')).toMatchObject({ url });
  });

  it("can be prevented from opening more dialogs, and can't download files", async () => {
    // Keeps the refused address in the main process, where the last check of this test reads it.
    await program.runCommand({
      script: `guests[0].on('download-refused', (url) => { globalThis.refused = url; })`,
    });
    // Starts the loop in a timer, so that ask returns before the first alert blocks the page.
    await ask(
      program,
      `void setTimeout(() => {
        for (let count = 0; count < 100; count++) alert(count);
        document.title = 'calm';
        location.href = '/file';
      })`,
    );
    await takesKeys(page, 'alertdialog');
    await page.keyboard.press('Enter');
    await takesKeys(page, 'alertdialog');
    // Uses the second dialog's control that stops further dialogs, reached by going back with
    // Shift+Tab and switched with Space. Enter then closes the dialog.
    for (const key of ['Shift+Tab', 'Space', 'Enter']) await page.keyboard.press(key);
    await eventually(async () => expect(site.requests).toContain('GET /file'));
    // Two of the 100 alerts were answered. The title is set after the loop, so "calm" shows that
    // the others didn't wait for the user.
    expect(await ask(program, 'document.title')).toBe('calm');
    // Searches the program's data for a path that contains both "download" and "file", since a
    // completed download could have been stored there.
    const files = await readdir(program.userDataFolder, { recursive: true });
    expect(files.filter((name) => /download/i.test(name) && /file/.test(name))).toEqual([]);
    await eventually(async () =>
      expect(await program.runCommand({ script: 'return globalThis.refused' })).toBe(
        `${site.origin}/file`,
      ),
    );
  });

  it("can't record or print, and reports each attempt", async () => {
    // Collects the refused attempts in the order in which they happen, in one list for both kinds.
    await program.runCommand({
      script: `
        globalThis.wishes = [];
        for (const wish of ['recording', 'printing']) {
          guests[0].on(wish + '-refused', () => { globalThis.wishes.push(wish); });
        }`,
    });
    // Compares the complete list, so an attempt reported twice or under the wrong name makes the
    // check fail.
    const hasWished = (...wishes: string[]) =>
      eventually(async () =>
        expect(await program.runCommand({ script: 'return globalThis.wishes' })).toEqual(wishes),
      );
    // Gives plain text for both outcomes, because a camera stream couldn't be returned from the
    // page as a value.
    const look = `navigator.mediaDevices.getUserMedia({ video: true }).then(() => 'seen', () => 'refused')`;
    expect(await ask(program, look)).toBe('refused');
    await hasWished('recording');
    await ask(program, 'print()');
    await hasWished('recording', 'printing');
    await page.mouse.click(30, 60);
    // The keyboard shortcut is a second way to print besides the script's call, so a second
    // "printing" is expected.
    await page.keyboard.press('Control+p');
    await hasWished('recording', 'printing', 'printing');

    // Opens a PDF file, and clicks the viewer's print button until this works, because the button appears some time
    // after the document.
    await program.runCommand({
      script: `globalThis.wishes = []; await guests[0].load('${site.origin}/plan.pdf')`,
    });
    // The print button keeps its distance from the right edge, so its position is calculated from
    // the page's width: at 1200 px, the click is at x 1132.
    const width = await ask<number>(program, 'innerWidth');
    await eventually(async () => {
      await page.mouse.click(width - 68, 28);
      // Checks only that the attempt is included, because the repeated clicks may cause several
      // reports.
      expect(await program.runCommand({ script: 'return globalThis.wishes' })).toContain(
        'printing',
      );
    });
    await program.runCommand({ script: `await guests[0].load('${site.origin}/')` });
  });

  it("can't open windows, and reports each attempt", async () => {
    const { origin } = site;
    // Holding Control asks for a tab in the background, which is the disposition expected below.
    // The other ways of opening a window follow without the key.
    await page.keyboard.down('Control');
    await page.mouse.click(20, 98);
    await page.keyboard.up('Control');
    expect(await program.next('new-window')).toEqual({
      url: `${origin}/next`,
      disposition: 'background-tab',
      hasPostBody: false,
    });
    // Each row has the click's height, the expected path, the disposition and whether the request
    // has a body. Only the form sends one, as it uses the method POST.
    for (const [y, path, disposition, hasPostBody] of [
      [128, '/blank', 'foreground-tab', false],
      [160, '/post', 'foreground-tab', true],
      [280, '/popup', 'other', false],
    ] as const) {
      await page.mouse.click(20, y);
      expect(await program.next('new-window')).toEqual({
        url: origin + path,
        disposition,
        hasPostBody,
      });
    }
    await page.mouse.click(20, 400);
    expect(await program.next('new-window')).toMatchObject({ disposition: 'other' });
    // Waits until the empty window has been created, because the page ignores clicks until then.
    await eventually(async () => expect(await ask(program, 'document.title')).toBe('opened'));
    await page.mouse.click(20, 128);
    expect(await program.next('new-window')).toMatchObject({ disposition: 'foreground-tab' });
    // Opens the window without an address and sets it two seconds later. The event is expected to
    // name that later address.
    await program.runCommand({
      script: `await guests[0].evaluate(
        "const later = open(''); setTimeout(() => { later.location = '/popup'; }, 2000); null",
        { userGesture: true })`,
    });
    expect(await program.next('new-window')).toMatchObject({ url: `${origin}/popup` });
    expect(site.requests).not.toContain('POST /post');
    // Reporting a window must not load its address. This holds only while no earlier test of the
    // file loads one of these paths, so a test that does must come later.
    expect(site.requests.filter((request) => /next|blank|popup/.test(request))).toEqual([]);
  });

  it("can't launch other programs, and keeps working after it has tried", async () => {
    // The counter starts at the first refusal and is never reset, so the loop below can expect an
    // exact total after each click.
    await program.runCommand({
      script: `guests[0].on('program-refused', () => { globalThis.calls = (globalThis.calls ?? 0) + 1; })`,
    });
    // The heights of the four ways to reach a "tel:" address: a link, a redirect by the server, a
    // frame and an embedded document. Going through them twice checks that a refusal doesn't
    // prevent later attempts from being handled.
    const ways = [438, 468, 498, 528];
    for (const [index, y] of [...ways, ...ways].entries()) {
      await page.mouse.click(20, y);
      await eventually(async () =>
        expect(await program.runCommand({ script: 'return globalThis.calls' })).toBe(index + 1),
      );
    }
  });

  it('has the same resolution as the screen', async () => {
    const screen = await page.context().newCDPSession(page);
    let width = 1250;
    await eventually(async () => {
      // Uses another width in each attempt, because Chromium reports a new resolution to the page only if the window's
      // size changes as well.
      width += 1;
      await screen.send('Emulation.setDeviceMetricsOverride', {
        width,
        height: 900,
        deviceScaleFactor: 2,
        mobile: false,
      });
      // The window is wider than the embedded page, so the page keeps its width of 1200 px while
      // the pixel ratio becomes 2.
      expect(await ask(program, '[devicePixelRatio, innerWidth]')).toEqual([2, 1200]);
    });
    const size = await program.runCommand({ script: `return (await guests[0].capture()).size()` });
    // The picture is measured in physical pixels: 1200 by 800 at a ratio of 2 gives 2400 by 1600.
    expect(size).toEqual({ width: 2400, height: 1600 });

    // Checks that clicks still hit the right element, so positions aren't scaled along with the
    // picture.
    await page.mouse.click(30, 60);
    await eventually(async () =>
      expect(await ask(program, 'document.activeElement.id')).toBe('field'),
    );
  });

  it.each([
    ['from the same site', 'localhost'],
    ['from another site', '127.0.0.1'],
  ])(
    'supports clipboard access, select boxes and keyboard shortcuts in an iframe %s',
    async (_, host) => {
      // Both names lead to the same server, but the browser treats them as different sites. Only
      // the host changes between the two runs.
      const address = `${site.origin.replace('localhost', host)}/framed`;
      // The page passes messages from the frame into its title, which ask can read. The script
      // ends after the frame has loaded, and the frame gets permission to use the camera and to
      // write to the clipboard.
      await program.runCommand({
        script: `
        await guests[0].load('${site.origin}/next');
        globalThis.hasLooked = false;
        guests[0].on('recording-refused', () => { globalThis.hasLooked = true; });
        await guests[0].evaluate(\`new Promise((loaded) => {
          addEventListener('message', ({ data }) => { document.title = data; });
          document.body.innerHTML = '<iframe style="margin: 100px; border: 20px solid" allow="camera; clipboard-write" src="${address}">';
          document.querySelector('iframe').onload = () => loaded();
        })\`);`,
      });
      // Clicks in the frame. `y` is measured from the frame's upper edge, so the frame's position in the page,
      // including the 8 px margin, is added.
      const press = (y: number) => page.mouse.click(140, 128 + y);
      // Repeats the click, because the browser may not pass clicks on to a new frame immediately.
      await eventually(async () => {
        await press(10);
        // The frame copies its own host name, so the text shows that the click reached the frame
        // and that the frame may write to the clipboard.
        expect(await page.evaluate('navigator.clipboard.readText()')).toBe(host);
      });
      await press(50);
      await eventually(async () =>
        expect(await program.runCommand({ script: 'return globalThis.hasLooked' })).toBe(true),
      );
      await press(90);
      expect(await program.next('new-window')).toMatchObject({ disposition: 'other' });
      await press(130);
      await takesKeys(page, 'listbox');
      // Clicks an option of the list, which is displayed directly below its select box.
      await page.mouse.click(150, 128 + 140 + 34);
      // The select box ends at 140 px, and a click 34 px below that hits the second option. The
      // frame sends the value to the page, which makes it the title.
      await eventually(async () => expect(await ask(program, 'document.title')).toBe('two'));
      // This key must reload the whole page, not only the frame.
      await page.keyboard.press('F5');
      // A script inserted the frame, so a fresh copy of the page has none. If only the frame were
      // reloaded, the count would stay at 1.
      await eventually(async () => expect(await ask(program, 'frames.length')).toBe(0));
      await program.runCommand({ script: `await guests[0].load('${site.origin}/')` });
    },
  );

  it('reloads when the user presses F5 or Ctrl+R', async () => {
    // Uses a different page for each shortcut, so that a late reload isn't attributed to the wrong shortcut.
    for (const [key, path] of [
      ['F5', '/next'],
      ['Control+r', '/'],
    ] as const) {
      // Tries again if this fails, because the page may still be reloading after the previous key press.
      await eventually(() =>
        program.runCommand({ script: `await guests[0].load('${site.origin}${path}')` }),
      );
      await page.mouse.click(30, 60);
      const loads = () => site.requests.filter((request) => request === `GET ${path}`).length;
      // Counts the requests before the key press, since the load above has already added one.
      // Further reloads by repeated presses do no harm, as the count only has to grow.
      const before = loads();
      await eventually(async () => {
        await page.keyboard.press(key);
        expect(loads()).toBeGreaterThan(before);
      });
    }
  });
});

describe('embedded web pages', () => {
  it('share cookies only if they use the same storage partition', async () => {
    const first = await start();
    await addGuest(first, 'persist:one');
    await addGuest(first, 'persist:two');
    // Without the "persist:" prefix. The first two partitions differ in name only, so the test
    // covers another persistent one and this one.
    await addGuest(first, 'nothing-kept');
    // The server sets a cookie with a long lifetime, so it can survive the end of the program.
    await first.runCommand({ script: `await guests[0].load('${site.origin}/cookie')` });
    for (const guest of [1, 2]) {
      await first.runCommand({ script: `await guests[${guest}].load('${site.origin}/next')` });
    }
    expect(await ask(first, 'document.cookie', 0)).toBe('visits=1');
    expect(await ask(first, 'document.cookie', 1)).toBe('');
    expect(await ask(first, 'document.cookie', 2)).toBe('');
    // Two embedded pages with the same partition must share its storage, even if they are created at the same time.
    await first.runCommand({
      script: `await contents.evaluate("addGuest('both'), void addGuest('both')")`,
    });
    await first.next('attached');
    await first.next('attached');
    await first.runCommand({ script: `await guests[3].load('${site.origin}/cookie')` });
    await first.runCommand({ script: `await guests[4].load('${site.origin}/next')` });
    expect(await ask(first, 'document.cookie', 4)).toBe('visits=1');
    // Ends the program in the regular way, because the next one must find the cookie in the same
    // folder.
    await first.end();

    // The partition's name is percent-encoded in its folder name, so "persist:one" becomes
    // "persist%3Aone".
    const profiles = ['window', join('guests', 'persist%3Aone')];
    for (const profile of profiles) {
      // Chromium marks a profile in use with a link that names the host and the process. These
      // links name a host that isn't this one, and the second program must start and embed its
      // page nevertheless.
      await symlink('former-name-12', join(first.userDataFolder, profile, 'SingletonLock'));
    }
    const data = first.userDataFolder;
    const oldCaches = join(data, '.cache', basename(data));
    // Puts a cache into the data folder, which the second program is expected to remove. This is
    // checked further below, after the program has had time for it.
    await mkdir(join(oldCaches, 'window', 'Default', 'Cache'), { recursive: true });
    const second = await start(data);
    await addGuest(second, 'persist:one');
    await second.runCommand({ script: `await guests[0].load('${site.origin}/next')` });
    expect(await ask(second, 'document.cookie')).toBe('visits=1');

    // Erases the partition while a page that uses it is still embedded. Afterwards its folder must
    // be gone, and a new page in the same partition must start without the cookie.
    await second.runCommand({ script: `await sessions.erase('persist:one')` });
    // A browser that has just ended may still write files for a moment.
    await new Promise((resolve) => setTimeout(resolve, 1000));
    const folders = await readdir(join(second.userDataFolder, 'guests'));
    expect(folders).not.toContain('persist%3Aone');
    await eventually(async () =>
      expect((await readdir(oldCaches, { recursive: true })).join()).not.toContain('Cache'),
    );
    // This is the program's second embedded page, so it has the index 1.
    await addGuest(second, 'persist:one');
    await second.runCommand({ script: `await guests[1].load('${site.origin}/next')` });
    expect(await ask(second, 'document.cookie', 1)).toBe('');
  });
});

describe('the main process', () => {
  let program: ShellProgram;
  // Runs a script in the main process of this group's program. The value passed to "return" is the
  // result, and an error in the script rejects the promise.
  const run = <Result = unknown>(script: string) => program.runCommand<Result>({ script });

  beforeAll(async () => {
    program = await start();
    await addGuest(program, 'persist:main');
    await run(`await guests[0].load('${site.origin}/')`);
  });

  it('can refuse to embed a web page in the window', async () => {
    // Keeps the refused element in the window, so that the next script can read its id. "void"
    // avoids returning the element itself, which can't be sent as a value.
    await run(`await contents.evaluate("void (globalThis.refused = addGuest('refused'))")`);
    await program.next('refused');
    await expect(run(`return contents.evaluate('refused.contentsId')`)).rejects.toThrow(
      'not attached',
    );
    // The page embedded in beforeAll must remain the only one in the list.
    expect(await run('return guests.length')).toBe(1);
  });

  it('can exchange messages with an isolated script in an embedded page', async () => {
    // The number selects the isolated world in which the script runs. The argument contains its
    // own quotation marks, because it is inserted into the command as a string literal.
    const isolated = (script: string) => run(`return guests[0].evaluateIsolated(998, ${script})`);
    expect(await isolated(`"[authorize('good'), authorize('bad')]"`)).toEqual([true, false]);
    expect(await isolated(`"ask('hello')"`)).toBe('HELLO');
    await expect(isolated(`"ask('fail')"`)).rejects.toThrow('No answer today.');
    // The page's own scripts must see neither function. Each missing name gives "undefined", and
    // the two are joined.
    expect(await ask(program, 'typeof authorize + typeof __receiveFromShell')).toBe(
      'undefinedundefined',
    );
    expect(await run(`return guests[0].send(news, 'morning')`)).toBe(true);
    await eventually(async () =>
      expect(await run(`return contents.evaluate('heard.at(-1)')`)).toEqual({
        name: 'guest-message',
        detail: { channel: 'test:heard', args: ['morning'] },
      }),
    );
  });

  it('is notified when an embedded page has loaded or failed to load', async () => {
    // Address, back and forward are read together, so a check also notices history entries that
    // shouldn't exist.
    const state = 'return [guests[0].url(), guests[0].canGoBack(), guests[0].canGoForward()]';
    expect(await run(state)).toEqual([`${site.origin}/`, false, false]);
    // Port 2 is never assigned automatically, so no server listens on it.
    const gone = 'http://localhost:2/';
    await expect(run(`await guests[0].load('${gone}')`)).rejects.toThrow(
      'ERR_CONNECTION_REFUSED (-102)',
    );
    // Starts two loads of the same address at once. The first may be aborted by the second, so its
    // error is ignored, while the second has to succeed.
    await run(`
      guests[0].load('${site.origin}/next').catch(() => {});
      await guests[0].load('${site.origin}/next')`);
    // Discards earlier events. Otherwise the failure of the previous load could satisfy the next
    // check before the new one has happened.
    program.events.length = 0;
    await ask(program, `void (location.href = '${gone}')`);
    expect(await program.next('load-failed')).toMatchObject({ code: -102, isMainFrame: true });
    program.events.length = 0;
    // Navigates by a script that counts as a user's action. The browser ignores navigation by other scripts while it is
    // retrying the failed page.
    await run(`await guests[0].evaluate("void (location.href = '${site.origin}/locked')", {
      userGesture: true,
    })`);
    // The server asks for a password and none is supplied, so the load must end with this error
    // instead of waiting for an answer.
    expect(await program.next('load-failed')).toMatchObject({
      description: 'ERR_INVALID_AUTH_CREDENTIALS',
    });
    await run(`await guests[0].load('${site.origin}/next')`);
    await run(`await guests[0].load('${site.origin}/next#a')`);
    expect(await run(state)).toEqual([`${site.origin}/next#a`, true, false]);
    // Changes the title as a mark on the current document. Loading the same address must bring
    // back "Next"; a mere jump to the fragment would leave "Old".
    await ask(program, `void (document.title = 'Old')`);
    await run(`await guests[0].load('${site.origin}/next#a')`);
    expect(await run('return guests[0].evaluate("document.title")')).toBe('Next');
    // The same state as before: reloading the current address must not leave an entry to go
    // forward to.
    expect(await run(state)).toEqual([`${site.origin}/next#a`, true, false]);
    await run('guests[0].goBack()');
    await eventually(async () => expect(await run('return guests[0].canGoForward()')).toBe(true));

    // Adds a new entry and goes back from it. The title tells which page is displayed, whatever
    // the history says.
    await run(`await guests[0].load('${site.origin}/')`);
    await run('guests[0].goBack()');
    await eventually(async () => expect(await run('return guests[0].title()')).toBe('Next'));
  });

  it("reloads an embedded page from the server if the page's current URL is loaded again, even if the URL has a fragment", async () => {
    // A server of its own can be closed in the middle of the test. The second load then fails only
    // if the browser really asks the server, which it wouldn't do for a jump to the fragment.
    const leaves = await serveSite({ '/': 'Here' });
    await run(`await guests[0].load('${leaves.origin}/#a')`);
    leaves.close();
    await expect(run(`await guests[0].load('${leaves.origin}/#a')`)).rejects.toThrow(
      'ERR_CONNECTION_REFUSED (-102)',
    );
    await run(`await guests[0].load('${site.origin}/next#a')`);
    // A failed load lies between two loads of the same address. The second one must still load the
    // page, although that address was the last one that worked.
    await run(`await guests[0].load('${leaves.origin}/').catch(() => {})`);
    await run(`await guests[0].load('${site.origin}/next#a')`);
    expect(await ask(program, 'document.title')).toBe('Next');
  });

  it('can still block navigation in an embedded web page after the server has answered a reload with status 204 (no content)', async () => {
    // The server reads this object on each request, so deleting the entry changes its answer from
    // the page to status 204.
    const pages: Record<string, string> = { '/': 'Old' };
    const stays = await serveSite(pages);
    await run(`await guests[0].load('${stays.origin}/')`);
    // Blocks navigation and reports the address to the test. The returned function removes the
    // listener, which matters because later tests navigate the same page.
    await run(`globalThis.stopHolding = guests[0].on('will-navigate', (navigation, url) => {
      navigation.preventDefault();
      tell('will-navigate', url);
    })`);
    delete pages['/'];
    await run('guests[0].reload()');
    // One request comes from the first load and one from the reload, so two mean that the server
    // has been asked again.
    await eventually(async () =>
      expect(stays.requests.filter((request) => request === 'GET /')).toHaveLength(2),
    );
    // A response without content leaves the current document in place. The navigation that follows
    // therefore starts from the old page.
    expect(await ask(program, 'document.body.textContent')).toBe('Old');
    await ask(program, `void (location.href = '/forbidden')`);
    expect(await program.next('will-navigate')).toBe(`${stays.origin}/forbidden`);
    expect(stays.requests).not.toContain('GET /forbidden');
    await run('stopHolding()');
    stays.close();
  });

  it('can click and type in an embedded page as if the user did it, even if the page is scaled', async () => {
    await run(`await guests[0].load('${site.origin}/')`);
    // A page of 2400 by 1600 drawn at half size fits the element's 1200 by 800 px. The page itself
    // must see the large size and a pixel ratio of 1.
    await run(
      `await guests[0].emulate({ width: 2400, height: 1600, mobile: false, drawingScale: 0.5 })`,
    );
    await eventually(async () =>
      expect(await ask(program, '[innerWidth, innerHeight, devicePixelRatio]')).toEqual([
        2400, 1600, 1,
      ]),
    );
    // The position is at the button's upper left corner in the page's own pixels. The click is
    // repeated until the button confirms that it was a trusted event.
    await eventually(async () => {
      await run(`
        await guests[0].sendInput({ type: 'mouseDown', x: 10, y: 10, clickCount: 1 });
        await guests[0].sendInput({ type: 'mouseUp', x: 10, y: 10, clickCount: 1 });`);
      expect(await ask(program, 'button.textContent')).toBe('true');
    });
    // Ends the emulation and waits for the normal width, so that the typing below happens in the
    // unscaled page.
    await run('await guests[0].emulate(null)');
    await eventually(async () => expect(await ask(program, 'innerWidth')).toBe(1200));

    await ask(program, 'field.focus()');
    // After "one", the Left key moves the cursor before the "e", so the exclamation mark gives
    // "on!e".
    await run(`
      await guests[0].insertText('one');
      await guests[0].sendInput({ type: 'keyDown', key: 'Left' });
      await guests[0].sendInput({ type: 'keyUp', key: 'Left' });
      await guests[0].insertText('!');`);
    expect(await ask(program, 'field.value')).toBe('on!e');

    await ask(program, 'button.focus()');
    // Clears the "true" left by the click above, since the check below would pass without a key
    // press otherwise.
    await ask(program, `button.textContent = ''`);
    // Enter consists of three events here, with the character between key down and key up. The
    // double backslash keeps the escape sequence intact until the main process reads the script.
    await run(`
      await guests[0].sendInput({ type: 'keyDown', key: 'Enter' });
      await guests[0].sendInput({ type: 'char', key: '\\r' });
      await guests[0].sendInput({ type: 'keyUp', key: 'Enter' });`);
    expect(await ask(program, 'button.textContent')).toBe('true');
  });

  it('allows a page and its frames to start web workers', async () => {
    const other = site.origin.replace('localhost', '127.0.0.1');
    await run(`await guests[0].load('${site.origin}/next')`);
    // The script waits for an answer from both kinds of workers and for the audio module, so the
    // joined text appears only if all three could start.
    expect(await ask(program, WORK)).toBe('worker,shared');
    // The frame comes from another site and sends its result to the parent. The listener is added
    // before the frame, so the message can't be missed.
    const inFrame = `new Promise((resolve) => {
      addEventListener('message', ({ data }) => resolve(data));
      document.body.innerHTML = '<iframe src="${other}/works">';
    })`;
    expect(await ask(program, inFrame)).toBe('worker,shared');
  });

  it("applies the application's light or dark theme to embedded pages", async () => {
    // Checks both values, because one of them may match the system's setting without any effect of
    // the application.
    for (const source of ['dark', 'light']) {
      await run(`theme.source = '${source}'`);
      await eventually(async () =>
        expect(await ask(program, `matchMedia('(prefers-color-scheme: ${source})').matches`)).toBe(
          true,
        ),
      );
    }
  });

  it('can use a debugging session to monitor the network requests of an embedded page', async () => {
    const other = site.origin.replace('localhost', '127.0.0.1');
    // Resolves without a value after the frame has loaded. The other host name makes the frame a
    // different site, for which Chromium reports a target of its own.
    const embed = `new Promise((resolve) => {
      const frame = document.createElement('iframe');
      frame.src = '${other}/next';
      frame.onload = () => resolve();
      document.body.append(frame);
    })`;
    // The order matters: the listener and Network.enable come before the load, and the listener
    // for the frame's session comes before automatic attachment is turned on. With "flatten",
    // commands for the frame use the same connection and name its session, as the evaluation of
    // the host name does.
    const methods = await run<string[]>(`
      const { debugger: session } = guests[0];
      const methods = [];
      await session.attach();
      session.on('message', (method) => methods.push(method));
      await session.send('Network.enable');
      await guests[0].load('${site.origin}/next');
      const embedded = new Promise((resolve) => session.on('message', (method, params) => {
        if (method === 'Target.attachedToTarget') resolve(params.sessionId);
      }));
      await session.send('Target.setAutoAttach', {
        autoAttach: true, waitForDebuggerOnStart: false, flatten: true,
      });
      await guests[0].evaluate(${JSON.stringify(embed)});
      const { result } = await session.send(
        'Runtime.evaluate', { expression: 'location.hostname' }, await embedded);
      session.detach();
      return [...methods, result.value, String(session.isAttached())];`);
    expect(methods).toContain('Network.requestWillBeSent');
    // The last two entries are the frame's host name and the state after detaching. The name
    // proves that the command ran in the frame and not in the main page.
    expect(methods.slice(-2)).toEqual(['127.0.0.1', 'false']);
  });

  it('can add headers to the requests of an embedded page', async () => {
    // The rule covers one path, so the request for another path serves as the counterexample
    // below. The original headers are spread first to keep them.
    await run(`guests[0].session.rewriteRequestHeaders(['${site.origin}/blank*'],
      async ({ headers }) => ({ ...headers, 'X-Added': 'yes' }))`);
    await run(`guests[0].session.rewriteRequestHeaders(['${site.origin.replace('http', 'ws')}/live*'],
      async ({ headers }) => ({ ...headers, 'X-Added': 'yes' }))`);
    // Clears the log in each attempt, so that requests from failed attempts don't disturb the
    // comparison. The server doesn't speak the WebSocket protocol, so the connection ends in an
    // error, but its opening request is logged.
    await eventually(async () => {
      site.requests.length = 0;
      await ask(program, `new Promise((resolve) => { new WebSocket('/live').onerror = resolve; })`);
      expect(site.requests).toEqual(['GET /live yes']);
    });
    site.requests.length = 0;
    await ask(program, `Promise.all([fetch('/blank'), fetch('/next')]).then(() => {})`);
    // The two requests run at the same time, so they are sorted before the comparison. The added
    // header appears as "yes" after the first path alone.
    expect(site.requests.sort()).toEqual(['GET /blank yes', 'GET /next']);
    expect(
      await ask(
        program,
        `navigator.permissions.query({ name: 'geolocation' }).then((s) => s.state)`,
      ),
    ).toBe('denied');
  });

  it("can load another page while a server doesn't respond", async () => {
    const asked: (string | undefined)[] = [];
    const server = createServer(({ url }, response) => {
      asked.push(url);
      // Other paths get no response at all, while this one gets the beginning of a page. Both
      // kinds of unfinished loading must give way to a new load.
      if (url === '/endless') response.setHeader('Content-Type', 'text/html').write(ENDLESS);
    }).listen(0, '127.0.0.1');
    await once(server, 'listening');
    const silent = `http://localhost:${(server.address() as AddressInfo).port}`;
    for (const path of ['/one', '/two']) {
      // The load isn't awaited, because it can't finish. Waiting for the request instead ensures
      // that the server was asked before the next load begins.
      await program.runCommand({ script: `guests[0].load('${silent}${path}').catch(() => {})` });
      await eventually(() => expect(asked).toContain(path));
    }
    await program.runCommand({ script: `guests[0].load('${silent}/endless').catch(() => {})` });
    await eventually(async () => expect(await run('return guests[0].title()')).toBe('Endless'));
    await program.runCommand({ script: `await guests[0].load('${site.origin}/next')` });
    expect(await ask(program, 'document.title')).toBe('Next');
    server.close();
    server.closeAllConnections();
  });

  it('can load another page while the current one is in an endless loop', async () => {
    const isShown = (title: string) =>
      eventually(async () => expect(await run(`return guests[0].title()`)).toBe(title));
    // The first loop keeps the page's process busy without a pause, and the second blocks it with
    // one dialog after another. In neither case can the page react by itself.
    for (const loop of ['for (;;) {}', 'for (;;) alert(1)']) {
      await run(`guests[0].evaluate('${loop}').catch(() => {})`);
      await run(`await guests[0].load('${site.origin}/next')`);
      await isShown('Next');
    }
    // Shows that scripts can run in the page again after both loops.
    expect(await run(`return guests[0].evaluate('1 + 1')`)).toBe(2);
  });

  it('can load a new address in an embedded web page whose process has crashed', async () => {
    // This address makes Chromium crash the page's process on purpose, so the load is expected to
    // fail and its error is ignored.
    await run(`guests[0].load('chrome://crash').catch(() => {})`);
    await eventually(async () =>
      expect(await run(`return contents.evaluate('heard.at(-1)')`)).toEqual({
        name: 'guest-process-gone',
        detail: { reason: 'crashed' },
      }),
    );
    await run(`await guests[0].load('${site.origin}/next')`);
    expect(await ask(program, 'document.title')).toBe('Next');
    // Removing the element from the window must also end the embedded page, which the event
    // confirms. The tests after this one embed their own page or need none.
    await run(`await contents.evaluate("document.querySelector('guest-page').remove()")`);
    expect(await program.next('destroyed')).toBe(0);
  });

  it('can embed a new page after the browser process of the previous page was killed', async () => {
    await addGuest(program, 'persist:killed');
    // Reads each process's command line from Linux's /proc folder. A process that has ended in the
    // meantime gives empty text and isn't selected.
    const processes = await Promise.all(
      (await program.browsers()).map(async (id) => ({
        id,
        commandLine: await readFile(`/proc/${id}/cmdline`, 'utf8').catch(() => ''),
      })),
    );
    // The partition's name appears in the command line. Chromium's helper processes have a
    // "--type=" argument, so the process without it is the browser itself.
    const browser = processes.find(
      ({ commandLine }) => commandLine.includes('killed') && !commandLine.includes('--type='),
    );
    // If no process was found, NaN makes process.kill throw an error, and the test fails here
    // instead of at a later check.
    process.kill(browser?.id ?? Number.NaN, 'SIGKILL');
    await eventually(async () =>
      expect(await run(`return contents.evaluate('heard.at(-1)')`)).toEqual({
        name: 'guest-process-gone',
        detail: { reason: 'killed' },
      }),
    );
    // Uses the same partition again, so the program must start a new browser for it rather than
    // rely on the one that was killed.
    await addGuest(program, 'persist:killed');
    expect(await run('return guests.at(-1).evaluate("1 + 1")')).toBe(2);
  });

  it('can display a view over the window, and restrict the addresses that the view can load', async () => {
    // Loads four addresses in turn: an allowed one, a forbidden one whose error is kept, an
    // allowed page whose script tries to leave for the forbidden site, and another allowed one
    // that must still load. The view is stored in a global variable so that it can be closed after
    // the check.
    const refused = await run(`
      const session = sessions.fromPartition('preview');
      session.handleScheme('test-preview', ({ url }) => ({
        status: 200,
        headers: { 'Content-Type': 'text/html' },
        body: '<body style="margin:0;background:rgb(0,128,0)"><script>document.title=' +
          JSON.stringify(url) + (url.endsWith('restless') ? ';location = "${site.origin}"' : '') +
          '</script>',
      }));
      session.decideRequests((url) => url.startsWith('test-preview://'));
      const view = window.addView(session);
      view.setBounds({ x: 0, y: 0, width: 400, height: 300 });
      await view.load('test-preview://preview/one');
      const refused = await view.load('${site.origin}/').catch((error) => error.message);
      await view.load('test-preview://preview/restless');
      await view.load('test-preview://preview/two');
      globalThis.laidOver = view;
      return refused;`);
    expect(refused).toBe('ERR_BLOCKED_BY_CLIENT (-20)');
    // Cuts one pixel out of the area that the view covers. Without the alpha channel it has three
    // values, which must be the green of the view's page and not the window's content.
    await eventually(async () => {
      const corner = await run<Uint8Array>(`
        const picture = await contents.capture();
        return (await picture.crop({ x: 50, y: 50, width: 1, height: 1 })).toPng();`);
      expect([...(await sharp(corner).removeAlpha().raw().toBuffer())]).toEqual([0, 128, 0]);
    });
    await run('laidOver.close()');
  });
});
