/*
 * Tests the desktop shell from outside, by running a small application in a process of its own.
 * The program is built once into a temporary folder, and each start is recorded so that it can be
 * stopped at the end. Tests send commands to the main process, evaluate scripts in its page, and
 * wait for the events that it reports. The first group shares one running program, so its tests
 * run in order and must leave the window usable. The later tests start their own programs, because
 * they crash, kill or restart them.
 */
import { once } from 'node:events';
import { mkdtemp } from 'node:fs/promises';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { eventually } from './eventually';
import { buildShellProgram, ShellProgram, type ShellProgramOptions } from './shell-fixture';

let folder: string;
const started: ShellProgram[] = [];

/**
 * Start programs with this function rather than directly, because `afterAll` only stops those that
 * are in `started`.
 */
async function start(options?: ShellProgramOptions) {
  const program = await ShellProgram.start(folder, options);
  started.push(program);
  return program;
}

/**
 * Connects Playwright to the program's window, for which the program needs a debugging port. The
 * caller must close the driver.
 */
async function drive(program: ShellProgram) {
  const driver = await program.connectPlaywright();
  const page = driver.contexts()[0]?.pages()[0];
  if (!page) throw new Error('The window is missing.');
  // This empty listener keeps Playwright from answering the dialogs of the page.
  page.on('dialog', () => {});
  return { driver, page };
}

/**
 * Waits until the window has loaded a new document. The test must set the global variable `isOld` in the old document
 * first.
 */
const showsNewDocument = (program: ShellProgram) =>
  eventually(async () =>
    expect(
      await program.evaluate('[typeof isOld, location.hostname, document.readyState]'),
    ).toEqual(['undefined', 'app.vostrel.localhost', 'complete']),
  );

beforeAll(async () => {
  folder = await buildShellProgram();
});

afterAll(async () => {
  // The programs have to end before their folder is removed, because they run from it.
  await Promise.all(started.map((program) => program.stop()));
  await removeFolderWithRetries(folder);
});

describe("the application's window", () => {
  let program: ShellProgram;

  beforeAll(async () => {
    // The variable makes the program open a debugging port, which `drive` needs.
    program = await start({ env: { TEST_DEBUGGING_PORT: 'yes' } });
    await program.next('ready');
  });

  it('communicates with the main process only through DesktopBridge', async () => {
    // `found` was collected by the page's own script and `foundInFrame` by the embedded frame. The
    // frame must not see the bridge at all.
    expect(await program.evaluate('[found, foundInFrame]')).toEqual([['DesktopBridge'], []]);
    expect(await program.evaluate(`DesktopBridge.ask('test:add', 1, 2)`)).toBe(3);
    await expect(program.evaluate(`DesktopBridge.ask('test:fail')`)).rejects.toThrow(
      'There are no sums today.',
    );
    await program.evaluate(`DesktopBridge.tell('test:note', 'hello')`);
    expect(await program.next('note')).toBe('hello');
  });

  it('exchanges binary data of any size with the main process', async () => {
    // The sizes range from an empty array to several megabytes. The bytes repeat after 251, a
    // prime number, so blocks of a round size such as 4096 differ from their neighbours, and
    // swapped or missing blocks are noticed.
    const sizes = [0, 3, 40_000, 5_000_000];
    const answers =
      await program.evaluate(`Promise.all(${JSON.stringify(sizes)}.map(async (size) => {
      const bytes = new Uint8Array(size).map((_, index) => index % 251);
      const { content } = await DesktopBridge.ask('test:reverse', bytes);
      return content instanceof Uint8Array && content.length === size &&
        content.every((byte, index) => byte === bytes[size - 1 - index]);
    }))`);
    expect(answers).toEqual([true, true, true, true]);
  });

  it('receives events in their original order, whatever their size', async () => {
    await program.evaluate(`DesktopBridge.ask('test:emit', 20)`);
    // The events may still be arriving when the request has been answered, so this polls the list
    // that the page fills. It expects the numbers 0 to 19 in order, with 300,000 bytes for even
    // and three for odd ones.
    await eventually(async () => {
      expect(await program.evaluate('numbers')).toEqual(
        Array.from({ length: 20 }, (_, number) => [number, number % 2 ? 3 : 300_000]),
      );
    });
  });

  it('keeps working after the main process has rejected forged messages', async () => {
    const { driver, page } = await drive(program);
    // Restores the page's access to the function that sends messages to the main process, so that the test can forge
    // messages.
    const session = await driver.contexts()[0]?.newCDPSession(page);
    await session?.send('Runtime.enable');
    await session?.send('Runtime.addBinding', { name: '__applicationShell' });
    // Removing the binding only ends the notifications to this session. The function itself stays
    // in the page's global scope, where the test can call it.
    await session?.send('Runtime.removeBinding', { name: '__applicationShell' });
    // These are texts that aren't valid messages, a request without arguments, a path through
    // `__proto__`, an unknown channel and incomplete notices. None of them may disturb the calls
    // that follow.
    const forged = [
      'no JSON',
      'null',
      '{}',
      '{"kind":"request","id":1,"channel":"test:add"}',
      '{"kind":"request","id":1,"channel":"test:add","args":{"value":[],"bytes":[["__proto__"]],"attachments":["AA=="]}}',
      '{"kind":"message","channel":"test:unknown","args":{"value":[]}}',
      '{"kind":"notice","notice":{"name":"sizes"}}',
      '{"kind":"notice"}',
    ];
    await page.evaluate((texts) => {
      const send = (globalThis as unknown as { __applicationShell(text: string): void })
        .__applicationShell;
      // Sends each text twice, because the test checks at the end that no complaint is logged more
      // than once.
      for (const text of [...texts, ...texts]) send(text);
      // At 130 MiB, this text exceeds the limit of 128 MiB.
      send('x'.repeat(130 * 1024 * 1024));
    }, forged);
    // Index 0 is the main frame, so index 1 is the embedded one. This message is well-formed and
    // names a real channel, so its origin is the only reason to refuse it.
    await page.frames()[1]?.evaluate(() => {
      const send = (globalThis as unknown as { __applicationShell(text: string): void })
        .__applicationShell;
      send('{"kind":"message","channel":"test:note","args":{"value":["from the frame"]}}');
    });
    // A regular call that is too large must fail with an error that the page can handle. The small
    // call after it proves that the connection still works.
    await expect(
      program.evaluate(`DesktopBridge.ask('test:reverse', new Uint8Array(129 * 1024 * 1024))`),
    ).rejects.toThrow('The message is larger than 128 MiB.');
    expect(await program.evaluate(`DesktopBridge.ask('test:add', 2, 2)`)).toBe(4);
    // No note may have come from the frame. The list can only be empty if `next` has removed the
    // "hello" of an earlier test from it.
    expect(program.events.filter(({ name }) => name === 'note')).toEqual([]);
    // Waits for all log entries, because they may arrive after the responses.
    const complaints = await eventually(() => {
      const lines = program.output.split('\n').filter((line) => line.includes('[shell] Refused'));
      const reasons = ['a malformed message', '"test:unknown"', '128 MiB', 'an embedded frame'];
      for (const reason of reasons) expect(lines.join('\n')).toContain(reason);
      return lines;
    });
    // A set drops duplicates, so equal sizes mean that each complaint was logged once.
    expect(new Set(complaints).size).toBe(complaints.length);
    await session?.detach();
    await driver.close();
  });

  it('lets the main process handle links to other sites instead of opening them', async () => {
    // Dispatches a cancelable event inside the page, as the browser does for a real click, without
    // needing Playwright.
    const click = (id: string) =>
      program.evaluate(`document.getElementById('${id}')
        .dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }))`);
    await click('fragment');
    await click('elsewhere');
    expect(await program.next('will-navigate')).toBe('https://elsewhere.example/');
    await click('mail');
    expect(await program.next('will-navigate')).toBe('mailto:someone@elsewhere.example');
    await click('new-window');
    expect(await program.next('new-window')).toBe('https://elsewhere.example/new');
    await click('drawn');
    expect(await program.next('new-window')).toBe('https://elsewhere.example/drawn');
    await click('new-mail');
    expect(await program.next('new-window')).toBe('mailto:someone@elsewhere.example');
    // `open` returns null because no window was created, but the main process still learns the
    // address.
    expect(await program.evaluate(`open('https://elsewhere.example/script')`)).toBeNull();
    expect(await program.next('new-window')).toBe('https://elsewhere.example/script');
    // The link to the fragment has worked, and none of the others has replaced the page.
    expect(await program.evaluate('location.href')).toBe('https://app.vostrel.localhost/#below');
  });

  it('sends requests with the headers that the main process has set', async () => {
    const received: IncomingHttpHeaders[] = [];
    const service = createServer((request, response) => {
      // The additional header makes the browser send an OPTIONS request before each request to
      // this other origin. Counts only the GET requests, so that there is one entry per path.
      if (request.method === 'GET') received.push(request.headers);
      response.setHeader('Access-Control-Allow-Origin', '*');
      response.setHeader('Access-Control-Allow-Headers', '*');
      response.end('fine');
    });
    await once(service.listen(0, '127.0.0.1'), 'listening');
    const origin = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
    // The pattern covers `/trusted/a` but not `/other`. The first request must therefore lose the
    // page's header and gain the new one, while the second arrives as the page sent it.
    await program.runCommand({ name: 'rewrite-headers', address: `${origin}/trusted/*` });
    for (const path of ['/trusted/a', '/other']) {
      const script = `fetch('${origin}${path}', { headers: { 'X-Own': 'page' } }).then((r) => r.text())`;
      expect(await program.evaluate(script)).toBe('fine');
    }
    service.close();
    expect(received.map((headers) => [headers['x-own'], headers['x-trusted']])).toEqual([
      [undefined, 'yes'],
      ['page', undefined],
    ]);
  });

  it('uses the theme that the main process has set', async () => {
    const isDark = `matchMedia('(prefers-color-scheme: dark)').matches`;
    for (const source of ['dark', 'light'] as const) {
      await program.runCommand({ name: 'theme', source });
      // Polls, because the page may notice the change only after the command was answered.
      await eventually(async () => expect(await program.evaluate(isDark)).toBe(source === 'dark'));
    }
  });

  it('stays open until the main process closes it', async () => {
    const { driver, page } = await drive(program);
    const session = await page.context().newCDPSession(page);
    // Asks the window to close through the debugging protocol. The main process declines and
    // reports the request, and the page must still be able to use the bridge.
    await session.send('Page.close');
    await program.next('close-requested');
    await driver.close();
    expect(await program.evaluate(`DesktopBridge.ask('test:add', 5, 5)`)).toBe(10);

    // Marks the current document. When the marker is gone after the second attempt to close the
    // page, the window shows a newly loaded document.
    await program.evaluate('window.isOld = true');
    const second = await drive(program);
    await second.page.close({ runBeforeUnload: false });
    await second.driver.close();
    await program.next('close-requested');
    await showsNewDocument(program);
    expect(await program.evaluate(`DesktopBridge.ask('test:add', 6, 6)`)).toBe(12);
  });

  it('can still communicate with the main process after its page was reloaded', async () => {
    // The timer lets this evaluation return before the reload destroys the document in which it
    // runs.
    await program.evaluate('setTimeout(() => location.reload()); window.isOld = true');
    await showsNewDocument(program);
    expect(await program.evaluate(`DesktopBridge.ask('test:add', 3, 4)`)).toBe(7);
    // The dialog has no bridge, so its answer reaches the main process as the address of the
    // submitted form.
    expect(await program.runCommand({ name: 'dialog' })).toEqual({
      answer: 'https://answer.invalid/?choice=yes',
      bridge: 'undefined',
    });
  });
});

it("pages can store data in a folder with an umlaut, even if the locale doesn't use UTF-8", async () => {
  // Combines a folder name outside ASCII with the locale "C", so that a path converted with the
  // wrong encoding would keep the database from opening.
  const userDataFolder = await mkdtemp(join(tmpdir(), 'zoë-'));
  const program = await start({ userDataFolder, env: { LC_ALL: 'C' } });
  await program.next('ready');
  const kept = await program.evaluate(`new Promise((resolve) => {
    const opening = indexedDB.open('kept');
    opening.onsuccess = () => resolve('yes');
    opening.onerror = () => resolve(String(opening.error));
  })`);
  expect(kept).toBe('yes');
});

describe('the desktop application', () => {
  it('restores its window after the page has crashed or the browser was killed', async () => {
    const program = await start();
    await program.next('ready');
    await program.runCommand({ name: 'crash' });
    expect(await program.next('process-gone')).toMatchObject({ reason: 'crashed' });
    await program.next('recovered');

    // Ends the whole browser rather than one page, so the shell needs a new browser before it can
    // load the recovery page. The sum below shows that the bridge works there too.
    await program.killBrowser();
    expect(await program.next('process-gone')).toMatchObject({ reason: 'killed' });
    await program.next('recovered');
    expect(await program.evaluate(`DesktopBridge.ask('test:add', 1, 1)`)).toBe(2);
  });

  it('can be started again after its main process was killed, without leaving a browser behind', async () => {
    const program = await start();
    await program.next('ready');
    expect(await program.browsers()).not.toEqual([]);
    // SIGKILL can't be handled, so the main process has no chance to close its browser. The next
    // start uses the same folder and has to cope with what is left.
    program.child.kill('SIGKILL');
    const next = await start({ userDataFolder: program.userDataFolder });
    await next.next('ready');
    expect(await next.evaluate(`DesktopBridge.ask('test:add', 1, 1)`)).toBe(2);
    await next.stop();
    // Asks the first program for its browsers, which must be gone even though its main process
    // could not end them.
    await eventually(async () => expect(await program.browsers()).toEqual([]));
  });

  it('keeps its local storage and theme after a restart', async () => {
    const program = await start();
    await program.next('ready');
    await program.evaluate(`localStorage.setItem('kept', 'yes')`);
    await program.runCommand({ name: 'theme', source: 'dark' });
    // The first program is still running with this folder. The second one must give way, and its
    // arguments must reach the first.
    const second = await start({ userDataFolder: program.userDataFolder });
    await second.next('not-alone');
    expect(await program.next('second-launch')).toMatchObject({
      arguments: expect.arrayContaining([program.userDataFolder]),
    });

    // Listens before the program is told to quit, because it may exit quickly. For the same
    // reason, a missing answer to the command is ignored.
    const ended = once(program.child, 'exit');
    await program.runCommand({ name: 'quit' }).catch(() => {});
    // Exit code 0 without a signal means that the program ended by itself.
    expect(await ended).toEqual([0, null]);
    const third = await start({ userDataFolder: program.userDataFolder });
    await third.next('ready');
    expect(await third.evaluate(`localStorage.getItem('kept')`)).toBe('yes');
    expect(await third.evaluate(`matchMedia('(prefers-color-scheme: dark)').matches`)).toBe(true);
  });
});
