/*
 * Starts the Chromium shell headless and opens a window before anything serves its page. The
 * browser is then observed from outside: its debugging port is read through the user data folder,
 * and its list of pages is polled until the window has a localhost address and the right title. At
 * the end a full shell is created from the same start, and it has to serve the interface and load
 * it in a new window.
 */
import { once } from 'node:events';
import { mkdtemp } from 'node:fs/promises';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { createChromiumShell } from '../app/shell/chromium/create-chromium-shell';
import { startChromium } from '../app/shell/chromium/start-chromium';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { readDebuggingPort } from './debugging-port';
import { eventually } from './eventually';
import { buildShellProgram } from './shell-fixture';

it("the application's first window opens without waiting until the application can serve the window's page", async () => {
  const scriptFolder = await buildShellProgram();
  const userDataFolder = await mkdtemp(join(tmpdir(), 'first-window-'));
  const pages = join(import.meta.dirname, 'shell-program/interface');
  const start = startChromium({
    isPackaged: false,
    version: '1.0.0',
    isHeadless: true,
    debuggingPort: 0,
    scriptFolder,
    applicationFolder: pages,
    resourcesFolder: pages,
  });
  const { application } = start;
  // Has to happen before the window opens, because the debugging port is later looked up in this
  // user data folder.
  Object.assign(application, { name: 'First window', userDataFolder });
  onTestFinished(async () => {
    await application.closeBrowsers();
    await Promise.all([scriptFolder, userDataFolder].map(removeFolderWithRetries));
  });
  const options = { title: 'First window', width: 800, height: 600 };
  await start.openFirstWindow(options);
  const targets = await eventually(
    async () => `http://127.0.0.1:${await readDebuggingPort(userDataFolder)}/json`,
  );
  const page = await eventually(async () => {
    const [first] = (await (await fetch(`${targets}/list`)).json()) as {
      id: string;
      url: string;
      title: string;
    }[];
    expect(first?.url).toContain('localhost:');
    expect(first?.title).toBe('First window');
    return first;
  });
  // The port in the window's address already accepts connections, although serveInterface is only
  // called further down. No request is sent, only the connection is tested.
  const asking = connect(Number(new URL(page?.url ?? '').port), '127.0.0.1');
  await once(asking, 'connect');
  asking.destroy();

  expect((await fetch(`${targets}/close/${page?.id}`)).ok).toBe(true);
  await eventually(async () => expect(await (await fetch(`${targets}/list`)).json()).toEqual([]));
  const { windows } = createChromiumShell(start);
  windows.serveInterface({ folder: pages });
  const { contents } = windows.create(options);
  await contents.load(windows.interfaceUrl);
  expect(await contents.evaluate('location.href')).toBe(windows.interfaceUrl);
});
