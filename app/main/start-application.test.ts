/*
 * Runs the real startup and the services against a fake desktop shell, with a new temporary folder
 * for each test, and checks how the application opens, quits, restarts and recovers from a crash.
 * `start` passes the fake shell to `startApplication` and hands the result to `runApplication`
 * unless it is null. A separate event emitter stands in for the process, so a test can send
 * SIGTERM without reaching the test runner. Questions to the user are windows too:
 * `answerQuitQuestion` finds them in the fake's list of created windows. Whatever a test has
 * started is ended before its folder is removed.
 */
import { EventEmitter } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Environment } from '../../base/common/setting-names';
import { removeFolderWithRetries } from '../../base/node/remove-folder-fixture';
import { eventually } from '../../tests/eventually';
import { applicationChannels } from '../shared/channels/application';
import { authChannels } from '../shared/channels/auth';
import { desktopSetupChannels } from '../shared/channels/desktop-setup';
import { keptTextChannels } from '../shared/channels/kept-texts';
import { windowChannels } from '../shared/channels/window';
import { windowClosingChannels } from '../shared/channels/window-closing';
import { createFakeDesktopShell, type FakeDesktopShell } from '../shell/fake';
import { resolveAppProtocolScheme } from './release-configuration';
import { runApplication } from './run-application';
// Imports the services in advance, so that the first test doesn't have to wait for them.
import './services';
import { startApplication } from './start-application';
import { AppUpdater, type AppUpdaterOptions } from './updates/app-updater';
import { RENDERER_RECOVERY_URL } from './window/recovery-page';

let folder: string;
/**
 * Holds one shutdown function for each `start` that didn't throw. `splice(0)` empties the list
 * while reading it, so that no shutdown carries over into the next test.
 */
const started: (() => Promise<void>)[] = [];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'start-'));
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(async () => {
  // The services keep files in this folder, so the application has to end first. The console stays
  // silenced until both steps are done.
  await Promise.all(started.splice(0).map((end) => end()));
  await removeFolderWithRetries(folder);
  vi.restoreAllMocks();
});

/**
 * `prepare` changes the fake shell before anything runs. `whileOpening` runs inside
 * `openFirstWindow`, when the SIGTERM listener exists but `runApplication` hasn't begun. The
 * promise resolves once the newest window has an address, or at once if there is no window.
 */
async function start(
  env: Environment = {},
  prepare: (shell: FakeDesktopShell) => void = () => {},
  whileOpening: (signals: EventEmitter) => void = () => {},
) {
  const shell = createFakeDesktopShell({
    applicationFolder: folder,
    applicationDataFolder: folder,
    homeFolder: folder,
  });
  prepare(shell);
  const signals = new EventEmitter();
  // This `openFirstWindow` creates no window itself, so a window appears only if the start gets as
  // far as `runApplication`.
  const begun = await startApplication(
    { application: shell.application, openFirstWindow: async () => whileOpening(signals) },
    join(folder, 'output', 'main'),
    env,
    signals as NodeJS.Process,
  );
  if (begun) await runApplication(shell, begun);
  // Also registered if `startApplication` returned null. The exit code is already set then, so the
  // first attempt succeeds.
  started.push(() =>
    eventually(async () => {
      signals.emit('SIGTERM');
      // Each attempt sends the signal and both answers again, because the application may not be
      // ready for them yet. Rejected calls are ignored: only the exit code decides whether the
      // shutdown has worked.
      for (const isCertain of [false, true]) {
        await shell.call(windowClosingChannels.ready, isCertain).catch(() => {});
      }
      expect(shell.application.exitCode).not.toBeNull();
    }),
  );
  const windows = shell.windows.created;
  // Looks up the newest window on each attempt, so the same function can wait for the main window
  // first and for a question later.
  const settled = () => eventually(() => expect(windows.at(-1)?.contents.url()).not.toBe(''));
  if (windows.length > 0) await settled();
  return { shell, windows, settled, signals };
}

/**
 * Simulates the user's answer in the window that asks whether to quit. Returns that window's title, so that tests can
 * check it.
 */
async function answerQuitQuestion(
  { shell, settled }: Awaited<ReturnType<typeof start>>,
  choice: string,
) {
  // Expects the main window plus the question, so exactly one window may be in the list before the
  // question opens.
  await eventually(() => expect(shell.windows.created).toHaveLength(2));
  await settled();
  const question = shell.windows.created.at(-1);
  const title = question?.options.title;
  // The answer travels as an address: the choice is `cancel` or `confirm`.
  await question?.contents.navigate(`https://confirm.vostrel.invalid/?choice=${choice}`);
  // Gives work that the navigation has queued a turn of the event loop before the test goes on.
  await new Promise((resolve) => setTimeout(resolve, 0));
  // Takes the question off the list, so that the next call can wait for a length of 2 again.
  shell.windows.created.pop();
  return title;
}

describe('starting the application', () => {
  it('sets its name and data folder, and opens the window with the interface', async () => {
    const { shell, windows } = await start({ VOSTREL_USER_DATA_PATH: '' });
    expect(shell.application.name).toBe('Vostrel Dev');
    // The folder is derived from the name, so this also checks that the name is set before the
    // path is built.
    expect(shell.application.userDataFolder).toBe(join(folder, 'Vostrel Dev'));
    expect(windows).toHaveLength(1);
    expect(windows[0]?.contents.url()).toBe(shell.windows.interfaceUrl);
    expect(windows[0]?.isFocused()).toBe(true);
    expect(shell.windows.interfaceSource?.contentSecurityPolicy).toContain("default-src 'self'");
    expect(await shell.call(desktopSetupChannels.getStatus)).toEqual({
      phase: 'ready',
      providers: {},
    });
  });

  it("fails with an error that names the data folder if that folder isn't writable", async () => {
    // A regular file at this path makes `mkdir` fail with EEXIST. Unlike missing permissions, this
    // also fails for an administrator.
    const taken = join(folder, 'taken');
    writeFileSync(taken, '');
    await expect(start({ VOSTREL_USER_DATA_PATH: taken })).rejects.toThrow(
      `Vostrel can’t write to ${taken} (EEXIST). Make this folder writable, then start Vostrel again.`,
    );
  });

  it('exits immediately if another process uses the same data folder', async () => {
    // Makes the instance lock fail, so `startApplication` exits with 0 and returns null before it
    // registers the signal listener.
    const { shell, windows } = await start({}, ({ application }) => {
      application.isFirstInstance = false;
    });
    expect(shell.application.exitCode).toBe(0);
    expect(windows).toHaveLength(0);
  });

  it('exits immediately if it is told to quit before the services are loaded', async () => {
    const quit = (signals: EventEmitter) => signals.emit('SIGTERM');
    const { shell, windows } = await start({}, () => {}, quit);
    expect(shell.application.exitCode).toBe(0);
    expect(windows).toHaveLength(0);
  });

  it('relaunches the application normally if no running instance can receive a forwarded link', async () => {
    // The lock succeeds here, which means that no other instance exists to take the link. The
    // process therefore relaunches before it exits; without the lock, it would only exit.
    const { shell, windows } = await start({ VOSTREL_HAND_OVER_ONLY: '1' });
    expect(shell.application.exitCode).toBe(0);
    expect(shell.application.relaunches).toBe(1);
    expect(windows).toHaveLength(0);
  });

  it('a second time brings the existing window to the front', async () => {
    const { shell, windows } = await start();
    windows[0]?.minimize();
    shell.application.emit('second-launch', { arguments: [], workingFolder: '/' });
    expect(windows[0]?.isMinimized()).toBe(false);
    expect(windows[0]?.isFocused()).toBe(true);
  });

  it('keeps links that are received during the start until the window can open them', async () => {
    const { shell } = await start({}, ({ application }) => {
      // Emits the links while the lock is being acquired: `collectLaunchLinks` is already
      // listening, but no service exists yet that could handle them.
      application.acquireInstanceLock = async () => {
        for (const link of ['invite/token', 'chat/c?prompt=p']) {
          // The flag in front checks that the link is found among other arguments.
          const parameters = ['--flag', `${resolveAppProtocolScheme()}://${link}`];
          application.emit('second-launch', { arguments: parameters, workingFolder: '/' });
        }
        return true;
      };
    });
    expect(await shell.call(authChannels.consumePendingInviteLink)).toBe('token');
    expect(await shell.call(authChannels.consumePendingPromptLink)).toEqual({
      conversationId: 'c',
      promptId: 'p',
    });
  });
});

describe('quitting the application', () => {
  it('keeps the window after "Cancel", and exits after "Quit"', async () => {
    const run = await start();
    const { shell, windows } = run;
    windows[0]?.close();
    expect(await answerQuitQuestion(run, 'cancel')).toBe('Quit Vostrel?');
    expect(windows[0]?.isDestroyed()).toBe(false);
    expect(shell.application.exitCode).toBeNull();

    // Asks to close through the window's own channel this time, which must lead to the same
    // question as closing the window directly.
    await shell.callFrom(windows[0]?.contents as never, windowChannels.close);
    await answerQuitQuestion(run, 'confirm');
    await eventually(() => expect(shell.application.exitCode).toBe(0));
    expect(windows[0]?.isDestroyed()).toBe(true);
    expect(shell.application.relaunches).toBe(0);
  });

  it('needs no confirmation after a SIGTERM from the start script', async () => {
    const { shell, signals } = await start();
    signals.emit('SIGTERM');
    await eventually(() => expect(shell.application.exitCode).toBe(0));
    // The list still has only the main window, so no question was opened.
    expect(shell.windows.created).toHaveLength(1);
  });

  it('always needs confirmation if unsent text would be lost', async () => {
    const run = await start();
    const { shell, signals } = run;
    const folder = join(shell.application.userDataFolder, 'kept-texts');
    // A file where the service needs a folder makes saving fail, so the text sent next exists only
    // in memory.
    writeFileSync(folder, 'As good as a full disk');
    await shell.call(keptTextChannels.keep, 'ada', { 'draft/chat': 'A plan' }).catch(() => {});
    // Runs twice because a canceled quit must leave nothing behind: `onUserCanceledQuit` replaces
    // the aborted controller, and the second signal has to ask again.
    for (let count = 0; count < 2; count += 1) {
      signals.emit('SIGTERM');
      expect(await answerQuitQuestion(run, 'cancel')).toBe('Quit Vostrel?');
    }
    rmSync(folder);
    // After two canceled signals, an ordinary quit must still ask and not count as a forced one.
    shell.application.quit();
    expect(await answerQuitQuestion(run, 'cancel')).toBe('Quit Vostrel?');
    expect(shell.application.exitCode).toBeNull();
    // Now the text can be stored. Nothing would be lost any more, so the next SIGTERM ends the
    // application without a question.
    await shell.call(keptTextChannels.keep, 'ada', { 'draft/chat': 'A plan' });
    signals.emit('SIGTERM');
    await eventually(() => expect(shell.application.exitCode).toBe(0));
  });

  it.each(['the start script', 'an update'])(
    'closes the confirmation window if %s requests to quit in the meantime',
    async (whose) => {
      // The spy still runs the real method. It is only needed to record the updater instance,
      // whose options contain the `quit` callback used below.
      const updater = vi.spyOn(AppUpdater.prototype, 'startupCheck');
      const { shell, signals } = await start();
      await shell.call(applicationChannels.restart);
      await eventually(() => expect(shell.windows.created).toHaveLength(2));
      const { options } = updater.mock.contexts[0] as unknown as { options: AppUpdaterOptions };
      if (whose === 'an update') options.quit();
      else signals.emit('SIGTERM');
      await eventually(() => expect(shell.application.exitCode).toBe(0));
      expect(shell.windows.created[1]?.isDestroyed()).toBe(true);
      // The restart question was never answered, so the forced quit must not turn into a restart.
      expect(shell.application.relaunches).toBe(0);
    },
  );

  it('returns exit code 1 if the window was closed unexpectedly', async () => {
    const { shell, windows } = await start();
    // `destroy` skips the question that `close` would lead to.
    windows[0]?.destroy();
    expect(shell.application.exitCode).toBe(1);
  });

  it('starts the application again only if the user has confirmed a restart', async () => {
    const run = await start();
    const { shell } = run;
    await shell.call(applicationChannels.restart);
    expect(await answerQuitQuestion(run, 'cancel')).toBe('Restart Vostrel?');
    // The canceled restart must be forgotten: the next question is about quitting, and only the
    // restart confirmed at the end relaunches the application.
    shell.application.quit();
    expect(await answerQuitQuestion(run, 'cancel')).toBe('Quit Vostrel?');
    await shell.call(applicationChannels.restart);
    await answerQuitQuestion(run, 'confirm');
    await eventually(() => expect(shell.application.exitCode).toBe(0));
    expect(shell.application.relaunches).toBe(1);
  });
});

it('the recovery page is shown once if the interface crashes', async () => {
  const { windows } = await start();
  const contents = windows[0]?.contents;
  // A renderer that ends with this reason hasn't crashed, so the page stays as it is.
  contents?.crash('clean-exit');
  expect(contents?.url()).not.toBe(RENDERER_RECOVERY_URL);
  contents?.crash();
  await eventually(() => expect(contents?.url()).toBe(RENDERER_RECOVERY_URL));
  // Watches only from here on, after the recovery page has loaded. A second crash must not load
  // anything, or a page that keeps crashing would reload endlessly.
  const load = vi.spyOn(contents as NonNullable<typeof contents>, 'load');
  contents?.crash();
  expect(load).not.toHaveBeenCalled();
});

it("openExternal opens only web and email links, but no links to the application's own pages", async () => {
  const { shell } = await start();
  const open = (url: string) => shell.call(applicationChannels.openExternal, url);
  await expect(open('https://example.com')).resolves.toEqual({ success: true });
  // The link is accepted, but its query is dropped, as the last check shows. Some mail programs
  // would attach the named file.
  await expect(open('mailto:ada@example.com?attach=/etc/passwd')).resolves.toEqual({
    success: true,
  });
  const refused = {
    success: false,
    error: 'Only web and email links can be opened.',
  };
  await expect(open('file:///etc/passwd')).resolves.toEqual(refused);
  await expect(open(`${shell.windows.interfaceUrl}chat/1`)).resolves.toEqual({
    success: false,
    error: 'This link only works inside Vostrel.',
  });
  await expect(open('no address')).resolves.toMatchObject({ success: false });
  shell.opener.failure = new Error('There is no browser.');
  await expect(open('https://example.com')).resolves.toEqual({
    success: false,
    error: 'There is no browser.',
  });
  // The refused links and the failed last attempt are missing here, and the web address has its
  // normalized form with a final slash.
  expect(shell.opener.openedUrls).toEqual(['https://example.com/', 'mailto:ada@example.com']);
});
