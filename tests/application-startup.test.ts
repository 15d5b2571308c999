/*
 * Starts the real application as a separate process and checks how it behaves from outside:
 * repeated starts, links, a restart, control through standard input, signals and a port that is
 * taken. Tests get their applications through start(), which records them in a shared list, and
 * the hook after each test removes whatever is left in it. Where a test needs the window, drive()
 * connects Playwright to the debugging port. A process that was started in the home folder of an
 * earlier one has to be popped from the list while it is still the last entry.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { readdir, readFile, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { chromium } from 'playwright-core';
import { afterEach, expect, it, vi } from 'vitest';
import { debuggingPortFile } from './debugging-port';
import { eventually, WAIT } from './eventually';
import { findProcesses, killIfAlive } from './find-processes';
import { StartedApplication } from './started-application';

/**
 * Tests pop an entry that shares its home folder with an earlier one, so that the hook calls
 * remove() once for each home folder.
 */
const started: StartedApplication[] = [];
/**
 * Records an application after its start has succeeded, so the hook doesn't get to see one whose
 * start threw an error.
 */
async function start(...options: Parameters<typeof StartedApplication.start>) {
  const application = await StartedApplication.start(...options);
  started.push(application);
  return application;
}
afterEach(async () => {
  // splice(0) empties the list before the first removal, so the next test begins with an empty
  // list even if a removal fails.
  for (const application of started.splice(0)) await application.remove();
});

/** Returns the window's page, and the connection through which the test controls it. */
async function drive(application: StartedApplication) {
  // Connects to the browser that the application is already running, instead of launching one, so
  // the test sees the application's own window.
  const driver = await chromium.connectOverCDP(
    `http://127.0.0.1:${await application.debuggingPort()}`,
  );
  const [context] = driver.contexts();
  context?.setDefaultTimeout(WAIT.timeout);
  // Without this empty listener, Playwright would answer the dialog that asks whether to leave the page.
  context?.on('dialog', () => {});
  // Retries until the page exists, because the browser accepts connections a moment earlier.
  const page = await eventually(() => {
    // Without a context, the list is empty too, so that case ends in the same error and is retried
    // as well.
    const [first] = context?.pages() ?? [];
    if (!first) throw new Error('There is no page.');
    return first;
  });
  // Doesn't wait for the load event, which may have happened before Playwright connected.
  await page.waitForURL(/^https?:/, { waitUntil: 'commit' });
  return { driver, page };
}

/**
 * Waits until all processes have ended, because some of the browser's helper processes run a moment longer than the
 * browser.
 */
const expectNothingLeftOf = (application: StartedApplication) =>
  eventually(async () => expect(await application.processes()).toEqual([]));

/** Returns a hash of each file in the user data folder, except for the browser's profile and the logs. */
async function digestOfUserData({ userDataFolder }: StartedApplication): Promise<string[]> {
  const entries = await readdir(userDataFolder, { recursive: true, withFileTypes: true });
  // The application writes to these two folders while it runs, so their files would differ between
  // two digests for no interesting reason. Comparing the start of the path also leaves out
  // everything nested in them.
  const alive = ['window', 'diagnostics'].map((folder) => join(userDataFolder, folder));
  const files = entries
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((path) => !alive.some((folder) => path.startsWith(folder)))
    .sort();
  // Promise.all keeps the order of the sorted paths, so the digests of two equal folders are equal
  // as arrays. Adding, deleting, renaming or editing a file changes the result.
  return Promise.all(
    files.map(async (path) => {
      const content = await readFile(path);
      return `${path} ${createHash('sha256').update(content).digest('hex')}`;
    }),
  );
}

it('a second start only shows the window of the first one, and Ctrl-C quits without asking', async () => {
  const first = await start();
  const { driver, page } = await drive(first);
  const complaints: string[] = [];
  // The first load may be over before this listener exists. The reload below gives it a complete
  // load to watch.
  page.on('console', (message) => {
    if (/Content Security Policy/i.test(message.text())) complaints.push(message.text());
  });
  await page.getByRole('button').first().waitFor();
  // Reloads the page with a script. If Playwright reloaded it, the application would think that the window is being
  // closed.
  await Promise.all([page.waitForEvent('load'), page.evaluate('location.reload()')]);
  await page.getByRole('button').first().waitFor();
  expect(complaints).toEqual([]);

  const before = await digestOfUserData(first);
  // The second process gets the home folder of the first. It has to exit with 0 by itself, leave
  // the user data as it was, and leave the first process running, which is what an exit code of
  // null means.
  const second = await start([], { home: first.home });
  expect(await second.end()).toBe(0);
  expect(await digestOfUserData(first)).toEqual(before);
  expect(first.child.exitCode).toBeNull();
  started.pop();

  // For a browser reached through connectOverCDP, this ends the connection and not the browser, so
  // the application is still running when the signal arrives.
  await driver.close();
  // Nothing would answer a question at this point, so an exit code of 0 shows that no question has
  // held up the quitting.
  first.child.kill('SIGINT');
  expect(await first.end()).toBe(0);
  await expectNothingLeftOf(first);
});

it('an invitation link opens in the running application instead of starting a second instance', async () => {
  const application = await start(['vostrel-dev://invite/token-0']);
  const { driver, page } = await drive(application);
  await page.getByRole('main').waitFor();
  // This is a string because DesktopBridge exists in the page and not in the test. The calls below
  // expect token-0 from the first start, token-1 from the second process and null after the
  // restart, so a link that was consumed must not come back.
  const takeInvite = 'DesktopBridge.auth.consumePendingInviteLink()';
  expect(await page.evaluate(takeInvite)).toBe('token-0');
  const link = await start(['vostrel-dev://invite/token-1'], { home: application.home });
  expect(await link.end()).toBe(0);
  started.pop();
  expect(await page.evaluate(takeInvite)).toBe('token-1');

  // Begins to wait before the call that opens the dialog, because waitForEvent doesn't report
  // pages that were opened earlier.
  const asked = driver.contexts()[0]?.waitForEvent('page');
  // With void, the expression is undefined, so evaluate() doesn't wait for the result of
  // restartApp() while the question is still unanswered.
  await page.evaluate('void DesktopBridge.restartApp()');
  const question = await asked;
  await question?.getByRole('heading', { name: 'Restart Vostrel?' }).waitFor();
  // Waits until the dialog has moved the focus to its first button.
  await question?.locator('button:focus', { hasText: 'Cancel' }).waitFor();
  // Once this file is gone, the next drive() can't pick up the port of the browser that is about
  // to quit, and has to wait for the new one.
  await rm(debuggingPortFile(application.userDataFolder));
  // Moves the focus from "Cancel" to the next button, which Enter then presses.
  await question?.keyboard.press('Tab');
  // The restart can close the dialog before Playwright has confirmed the key press, so an error is
  // expected here and ignored.
  await question?.keyboard.press('Enter').catch(() => {});
  const again = await drive(application);
  await again.page.getByRole('main').waitFor();
  expect(await again.page.title()).toBe('Vostrel');
  expect(await again.page.evaluate(takeInvite)).toBeNull();
  await again.driver.close();
  // The process that the test started outlives the restart, so the signal still goes to the same
  // child.
  application.child.kill('SIGINT');
  expect(await application.end()).toBe(0);
});

it('in development mode, another program can control the application and shut it down', async () => {
  const application = await start(['--dev'], { env: { VOSTREL_HEADLESS_OUTAGE_CONTROL: '1' } });
  // The port itself isn't used. Waiting for it ensures that the browser is running before the
  // first request is written.
  await application.debuggingPort();
  const { stdin, stdout } = application.child;
  if (!stdin || !stdout) throw new Error('The application has no input or output.');
  // All requests share this iterator, so a line that was read for one of them is gone for the
  // next.
  const lines = createInterface({ input: stdout })[Symbol.asyncIterator]();
  let count = 0;
  // Writes a request as one line of JSON, then reads lines until the answer with the same id
  // appears. The first call sends request-1 and skips log lines and answers with another id. Calls
  // have to be made one after another, because two at once would take each other's lines.
  const ask = async (action: string, args: unknown[] = []) => {
    const id = `request-${++count}`;
    stdin.write(`${JSON.stringify({ id, action, args })}\n`);
    for (;;) {
      const { value, done } = await lines.next();
      // The output ends when the application exits. Throwing here shows what it printed, instead
      // of looping on without an answer.
      if (done) throw new Error(`No answer to ${action}.\n${application.output}`);
      const answer = /^VOSTREL_HEADLESS_OUTAGE_RESULT:(.*)$/.exec(value)?.[1];
      const record = answer ? JSON.parse(answer) : null;
      if (record?.id === id) return record;
    }
  };

  // Waits until the window responds, which it doesn't do before its page has loaded.
  await expect.poll(async () => (await ask('session')).result, WAIT).toBeDefined();
  expect((await ask('device')).result).toMatchObject({ platform: process.platform });
  // The backend isn't ready in this test, so a prompt has to be refused with a reason that agrees
  // with the status.
  expect(await ask('status')).toMatchObject({ result: { ready: false } });
  expect(await ask('submit', [{ message: 'Hello' }])).toMatchObject({
    result: { success: false, error: 'Backend not ready' },
  });
  // The answer has to be written before the application exits, because ask() throws if the output
  // ends first.
  expect(await ask('shutdown')).toMatchObject({ result: true });
  expect(await application.end()).toBe(0);
  await expectNothingLeftOf(application);
});

it('the application keeps running after its terminal was closed and its start script was killed', async () => {
  const application = await start(['--dev']);
  // Closes the reading ends of both pipes, so whatever the application writes to them afterwards
  // fails, as it would without its terminal.
  application.child.stdout?.destroy();
  application.child.stderr?.destroy();
  const { driver, page } = await drive(application);
  await page.getByRole('main').waitFor();

  // Begins to wait before the signal is sent, so that the exit can't be missed.
  const killed = application.end();
  // A process can't catch SIGKILL, so the start script has no chance to shut the application down.
  application.child.kill('SIGKILL');
  await killed;
  expect(await page.evaluate('DesktopBridge.getDeviceIdentity()')).toMatchObject({
    platform: process.platform,
  });
  await driver.close();
});

it("the application reports that the cloud service's port is in use, and restarts the service once the port is free", async () => {
  const application = await start();
  const { driver, page } = await drive(application);
  await page.getByRole('main').waitFor();
  const port = Number(
    await readFile(join(application.home, 'data', 'vostrel-cloud', 'port'), 'utf8'),
  );
  // In the environment of a Linux process, each entry ends with a null character. Including it
  // prevents a match with a home folder whose path merely begins with this one.
  const ours = await findProcesses(`HOME=${application.home}\0`, 'environ');
  const keepers = await findProcesses('VOSTREL_KEPT_SERVICE=', 'environ');
  const services = await findProcesses('local/cloud.js');
  // The other two searches can also find processes of applications that don't belong to this test,
  // so only those with this test's home folder are killed.
  for (const id of [...keepers, ...services]) if (ours.includes(id)) killIfAlive(id);
  const other = createServer();
  // The port may be occupied for a moment after the kill. once() rejects when the server emits an
  // error, which makes eventually() try again.
  await eventually(async () => {
    other.listen(port, '127.0.0.1');
    await once(other, 'listening');
  });

  const missing = () => page.evaluate('DesktopBridge.getStatus().then((s) => s.missingLink)');
  const reason = `Another program is using port ${port}, which the cloud service needs. Quit that program.`;
  const failure = { name: 'cloud-service', hasFailed: true, reason };
  await eventually(async () => expect(await missing()).toEqual(failure));
  other.close();
  // close() merely stops accepting connections. Those that are still open have to be ended too
  // before the server is fully closed.
  other.closeAllConnections();
  await eventually(async () => expect(await missing()).toMatchObject({ reason: null }));
  // The service has to come back on the same port, not on another free one.
  expect((await fetch(`http://127.0.0.1:${port}/health`)).status).toBe(200);
  await driver.close();
});

it("clicking a link starts the application and its cloud service if they aren't running", async () => {
  const first = await start();
  await first.waitForOutput('Vostrel is ready.');
  const file = join(first.home, 'data', 'applications', 'vostrel-dev-links.desktop');
  const launcher = await vi.waitFor(async () => {
    // Reads the file repeatedly, because it exists for a moment before it has any content.
    const text = await readFile(file, 'utf8');
    expect(text).toContain('Exec=');
    return text;
  }, WAIT);
  first.child.kill('SIGINT');
  expect(await first.end()).toBe(0);

  // Takes the command from the launcher without its placeholder for the link, which is passed
  // separately below. For example, "Exec=/a/b --c %u" becomes "/a/b" and "--c". Splitting at
  // spaces requires that no part of the command contains one.
  const command = /^Exec=(.*) %u$/m.exec(launcher)?.[1]?.split(' ');
  const port = await readFile(join(first.home, 'data', 'vostrel-cloud', 'port'), 'utf8');
  const opened = await start(['vostrel-dev://invite/token'], { home: first.home, command });
  // The port was read after the first application had ended, so this also checks that the service
  // returns to its previous port.
  await opened.waitForOutput(`Cloud service on this computer: http://127.0.0.1:${port}`);
  await opened.waitForOutput('Vostrel is ready.');
  opened.child.kill('SIGINT');
  expect(await opened.end()).toBe(0);
  started.pop();
});
