/*
 * Starts a real headless browser through `WindowBrowser` and then creates further pages over its
 * debugging connection, as if the browser had opened them itself. Both tests check what happens to
 * such a page: a copy of the start page is closed, while a website is handed to the user's
 * browser. Each test has its own folder for the profile.
 */
import { mkdtemp, readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { findBrowser } from '../../../base/node/find-browser';
import { removeFolderWithRetries } from '../../../base/node/remove-folder-fixture';
import { WindowBrowser } from './window-browser';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'window-browser-'));
});

async function openWindow(executable: string) {
  const browser = new WindowBrowser({
    executable: async () => executable,
    profileFolder: () => join(folder, 'window'),
    applicationName: () => 'Test',
    isHeadless: true,
    theme: async () => 'light',
    resourcesFolder: folder,
  });
  onTestFinished(async () => {
    vi.restoreAllMocks();
    // The browser must end before its folder is removed, because its profile is in there.
    await browser.close();
    await removeFolderWithRetries(folder);
  });
  const window = await browser.open({ title: 'Test', width: 800, height: 600 });
  return { browser, window };
}

it("if the browser opens the application's page in a second window, the second window is closed", async () => {
  const { window } = await openWindow(await findBrowser());
  const { connection } = window.browser;
  // The start page's address contains the token of the first window. Once `open` has returned,
  // that token leads to the handler that closes duplicates.
  await connection.send('Target.createTarget', { url: window.startPage });
  await vi.waitFor(async () => {
    const { targetInfos } = await connection.send('Target.getTargets');
    const pages = targetInfos.filter(({ type }) => type === 'page');
    expect(pages.map(({ targetId }) => targetId)).toEqual([window.session.targetId]);
  }, 10_000);
});

it("on macOS, a website that would open in a window of the application opens in the user's browser instead", async () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  const [executable, opened] = [join(folder, 'browser'), join(folder, 'opened')];
  // Starts with `--user-data-dir` are passed on to the real browser. Other starts reach the
  // `printf` line, which records their arguments, so one executable plays both roles.
  const isOurs = `case "$*" in *--user-data-dir=*) exec '${await findBrowser()}' "$@"; esac`;
  const script = `#!/bin/sh\n${isOurs}\nprintf '%s\\n' "$@" >> '${opened}'\n`;
  await writeFile(executable, script, { mode: 0o755 });
  const { browser, window } = await openWindow(executable);
  const askSystem = vi.fn();
  browser.onUnexpectedWindow = askSystem;

  // The `&` and `$HOME` would change if a shell interpreted the address on its way to the program.
  const url = 'https://sign-in.test/?a=1&b=$HOME';
  await window.browser.connection.send('Target.createTarget', { url });
  // Reading fails until the script has created the file, and `waitFor` retries after such failures
  // too.
  await vi.waitFor(async () => expect(await readFile(opened, 'utf8')).toBe(`${url}\n`), 10_000);
  expect(askSystem).not.toHaveBeenCalled();
});
