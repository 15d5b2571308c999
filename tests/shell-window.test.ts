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

async function start(options?: ShellProgramOptions) {
  const program = await ShellProgram.start(folder, options);
  started.push(program);
  return program;
}

async function drive(program: ShellProgram) {
  const driver = await program.drive();
  const page = driver.contexts()[0]?.pages()[0];
  if (!page) throw new Error('The window is missing.');
  // Without a listener the driver would answer the page's questions itself.
  page.on('dialog', () => {});
  return { driver, page };
}

/** The window first comes back with its start page, and a script there goes with it. */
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
  await Promise.all(started.map((program) => program.stop()));
  await removeFolderWithRetries(folder);
});

describe('a page and its main process', () => {
  let program: ShellProgram;

  beforeAll(async () => {
    program = await start({ env: { TEST_DEBUGGING_PORT: 'yes' } });
    await program.next('ready');
  });

  it('reach each other only through the bridge', async () => {
    expect(await program.evaluate('[found, foundInFrame]')).toEqual([['DesktopBridge'], []]);
    expect(await program.evaluate(`DesktopBridge.ask('test:add', 1, 2)`)).toBe(3);
    await expect(program.evaluate(`DesktopBridge.ask('test:fail')`)).rejects.toThrow(
      'There are no sums today.',
    );
    await program.evaluate(`DesktopBridge.tell('test:note', 'hello')`);
    expect(await program.next('note')).toBe('hello');
  });

  it('exchange bytes as bytes, small and large', async () => {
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

  it('keep the order of events, whatever their size', async () => {
    await program.evaluate(`DesktopBridge.ask('test:emit', 20)`);
    await eventually(async () => {
      expect(await program.evaluate('numbers')).toEqual(
        Array.from({ length: 20 }, (_, number) => [number, number % 2 ? 3 : 300_000]),
      );
    });
  });

  it('survive what no honest page sends', async () => {
    const { driver, page } = await drive(program);
    // A second debugging session brings back the road that the page has lost.
    const session = await driver.contexts()[0]?.newCDPSession(page);
    await session?.send('Runtime.enable');
    await session?.send('Runtime.addBinding', { name: '__applicationShell' });
    // It stays in the page, and only the main process hears it.
    await session?.send('Runtime.removeBinding', { name: '__applicationShell' });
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
      for (const text of [...texts, ...texts]) send(text);
      send('x'.repeat(130 * 1024 * 1024));
    }, forged);
    await page.frames()[1]?.evaluate(() => {
      const send = (globalThis as unknown as { __applicationShell(text: string): void })
        .__applicationShell;
      send('{"kind":"message","channel":"test:note","args":{"value":["from the frame"]}}');
    });
    await expect(
      program.evaluate(`DesktopBridge.ask('test:reverse', new Uint8Array(129 * 1024 * 1024))`),
    ).rejects.toThrow('The message is larger than 128 MiB.');
    expect(await program.evaluate(`DesktopBridge.ask('test:add', 2, 2)`)).toBe(4);
    expect(program.events.filter(({ name }) => name === 'note')).toEqual([]);
    // What it prints travels by another road than its answers.
    const complaints = await eventually(() => {
      const lines = program.output.split('\n').filter((line) => line.includes('[shell] Refused'));
      const reasons = ['a malformed message', '"test:unknown"', '128 MiB', 'an embedded frame'];
      for (const reason of reasons) expect(lines.join('\n')).toContain(reason);
      return lines;
    });
    expect(new Set(complaints).size).toBe(complaints.length);
    await session?.detach();
    await driver.close();
  });

  it('asks before it leaves the interface, and opens nothing', async () => {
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
    expect(await program.evaluate(`open('https://elsewhere.example/script')`)).toBeNull();
    expect(await program.next('new-window')).toBe('https://elsewhere.example/script');
    expect(await program.evaluate('location.href')).toBe('https://app.vostrel.localhost/#below');
  });

  it('sends requests with the headers that the main process chose', async () => {
    const received: IncomingHttpHeaders[] = [];
    const service = createServer((request, response) => {
      if (request.method === 'GET') received.push(request.headers);
      response.setHeader('Access-Control-Allow-Origin', '*');
      response.setHeader('Access-Control-Allow-Headers', '*');
      response.end('fine');
    });
    await once(service.listen(0, '127.0.0.1'), 'listening');
    const origin = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
    await program.obey({ name: 'rewrite-headers', address: `${origin}/trusted/*` });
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

  it('follows the theme that the main process sets', async () => {
    const isDark = `matchMedia('(prefers-color-scheme: dark)').matches`;
    for (const source of ['dark', 'light'] as const) {
      await program.obey({ name: 'theme', source });
      await eventually(async () => expect(await program.evaluate(isDark)).toBe(source === 'dark'));
    }
  });

  it('keeps a window that the main process does not let go', async () => {
    const { driver, page } = await drive(program);
    // As the window's own close button does.
    const session = await page.context().newCDPSession(page);
    await session.send('Page.close');
    await program.next('close-requested');
    await driver.close();
    expect(await program.evaluate(`DesktopBridge.ask('test:add', 5, 5)`)).toBe(10);

    // Closed by force, it comes back.
    await program.evaluate('window.isOld = true');
    const second = await drive(program);
    await second.page.close({ runBeforeUnload: false });
    await second.driver.close();
    await program.next('close-requested');
    await showsNewDocument(program);
    expect(await program.evaluate(`DesktopBridge.ask('test:add', 6, 6)`)).toBe(12);
  });

  it('goes on after a reload, and shows a dialog of its own', async () => {
    await program.evaluate('setTimeout(() => location.reload()); window.isOld = true');
    await showsNewDocument(program);
    expect(await program.evaluate(`DesktopBridge.ask('test:add', 3, 4)`)).toBe(7);
    expect(await program.obey({ name: 'dialog' })).toEqual({
      answer: 'https://answer.invalid/?choice=yes',
      bridge: 'undefined',
    });
  });
});

it('pages keep data in a folder with an umlaut where no locale has UTF-8', async () => {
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

describe('when things end', () => {
  it('a page that crashes and a browser that is killed come back', async () => {
    const program = await start();
    await program.next('ready');
    await program.obey({ name: 'crash' });
    expect(await program.next('process-gone')).toMatchObject({ reason: 'crashed' });
    await program.next('recovered');

    await program.killBrowser();
    expect(await program.next('process-gone')).toMatchObject({ reason: 'killed' });
    await program.next('recovered');
    expect(await program.evaluate(`DesktopBridge.ask('test:add', 1, 1)`)).toBe(2);
  });

  it('a killed main process leaves no browser behind, and the next start works', async () => {
    const program = await start();
    await program.next('ready');
    expect(await program.browsers()).not.toEqual([]);
    program.child.kill('SIGKILL');
    const next = await start({ userDataFolder: program.userDataFolder });
    await next.next('ready');
    expect(await next.evaluate(`DesktopBridge.ask('test:add', 1, 1)`)).toBe(2);
    await next.stop();
    await eventually(async () => expect(await program.browsers()).toEqual([]));
  });

  it('a second start hands over its command line, and storage and theme outlive a quit', async () => {
    const program = await start();
    await program.next('ready');
    await program.evaluate(`localStorage.setItem('kept', 'yes')`);
    await program.obey({ name: 'theme', source: 'dark' });
    const second = await start({ userDataFolder: program.userDataFolder });
    await second.next('not-alone');
    expect(await program.next('second-launch')).toMatchObject({
      arguments: expect.arrayContaining([program.userDataFolder]),
    });

    const ended = once(program.child, 'exit');
    await program.obey({ name: 'quit' }).catch(() => {});
    expect(await ended).toEqual([0, null]);
    const third = await start({ userDataFolder: program.userDataFolder });
    await third.next('ready');
    expect(await third.evaluate(`localStorage.getItem('kept')`)).toBe('yes');
    // Nobody has chosen it again: the window is dark from its first moment.
    expect(await third.evaluate(`matchMedia('(prefers-color-scheme: dark)').matches`)).toBe(true);
  });
});
