/*
 * Tests the theme, the power monitor and the file opener on a private message bus, where a single
 * connection plays all services of a desktop. Both bus addresses in the environment point to this
 * bus, so session and system services can be simulated together. The tests send signals through
 * the simulated desktop or read what its file manager received. A second group uses addresses that
 * lead nowhere and expects that the services can still be created.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { createInterface } from 'node:readline';
import { pathToFileURL } from 'node:url';
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { connectToMessageBus } from './dbus';
import { createUrlAndFileOpener } from './opener';
import { createPowerMonitor } from './power-monitor';
import { markFirstWindowLoaded } from './startup-progress';
import { createThemeThatFollowsSystem } from './theme';

const hasBus = spawnSync('dbus-daemon', ['--version']).status === 0;

describe.skipIf(!hasBus)('with a D-Bus message bus', () => {
  let daemon: ChildProcess;
  let desktop: Awaited<ReturnType<typeof simulateDesktop>>;

  beforeAll(async () => {
    daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], {
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    const lines = createInterface({ input: daemon.stdout as NodeJS.ReadableStream });
    // The daemon prints its address once it listens. The address must be in the environment before
    // `simulateDesktop` runs, because `sessionBus` connects to what it finds there.
    const address = (await lines[Symbol.asyncIterator]().next()).value;
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address);
    vi.stubEnv('DBUS_SYSTEM_BUS_ADDRESS', address);
    desktop = await simulateDesktop();
  });

  afterAll(() => {
    daemon.kill();
    vi.unstubAllEnvs();
  });

  it('the theme follows the color scheme of the desktop unless the user has chosen one', async () => {
    const theme = createThemeThatFollowsSystem();
    const changed = vi.fn();
    theme.on('changed', changed);
    await vi.waitFor(() => expect(theme.prefersDark()).toBe(true));
    expect(theme.hasSystemChanged).toBe(false);
    desktop.changeColorScheme(2);
    await vi.waitFor(() => expect(theme.prefersDark()).toBe(false));
    // The first change is the answer to the initial query, and the second is the signal. Only the
    // signal counts for `hasSystemChanged`.
    expect(changed).toHaveBeenCalledTimes(2);
    expect(theme.hasSystemChanged).toBe(true);
    theme.source = 'dark';
    expect(theme.prefersDark()).toBe(true);
    theme.source = 'system';
    expect(theme.prefersDark()).toBe(false);
  });

  it('the power monitor reports when the computer wakes up, but not when it goes to sleep', async () => {
    const power = createPowerMonitor();
    const resume = vi.fn();
    power.on('resume', resume);
    let sleepCount = 0;
    const sleepAndWake = () => {
      sleepCount += 1;
      desktop.prepareForSleep(true);
      desktop.prepareForSleep(false);
    };
    // Signals sent before the monitor has subscribed are lost, so each attempt sends a new pair
    // until one is reported.
    await vi.waitFor(() => {
      sleepAndWake();
      expect(resume).toHaveBeenCalled();
    });
    // Doubles the cycles to expose a monitor that also reports falling asleep. If 3 cycles were
    // needed, 3 more follow: a correct monitor reports 4 to 6 times, but one that reports both
    // signals at least 7 times, which exceeds the limit of 6.
    const before = sleepCount;
    while (sleepCount < 2 * before) sleepAndWake();
    await vi.waitFor(() => expect(resume.mock.calls.length).toBeGreaterThan(before));
    // Gives surplus reports time to arrive before the upper limit is checked.
    await new Promise((resolve) => setTimeout(resolve, 50));
    expect(resume.mock.calls.length).toBeLessThanOrEqual(sleepCount);
  });

  it('revealPath selects the file in the system’s file manager', async () => {
    await createUrlAndFileOpener(vi.fn()).revealPath(import.meta.filename);
    expect(desktop.revealed).toEqual([pathToFileURL(import.meta.filename).href]);
  });
});

// Runs while the tests are being collected, so it precedes the tests of both groups.
markFirstWindowLoaded();

describe('without a D-Bus message bus', () => {
  afterEach(() => vi.unstubAllEnvs());

  it('the power monitor and the theme are created without errors', async () => {
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere/bus');
    vi.stubEnv('DBUS_SYSTEM_BUS_ADDRESS', 'unix:path=/nowhere/bus');
    vi.stubEnv('PATH', '');
    await expect(connectToMessageBus('system')).rejects.toThrow('ENOENT');
    createPowerMonitor();
    expect(createThemeThatFollowsSystem().prefersDark()).toBe(false);
  });
});

/** Simulates the D-Bus services of a desktop with a dark color scheme. */
async function simulateDesktop() {
  const { sessionBus } = await import('@homebridge/dbus-native');
  const bus = sessionBus() as ReturnType<typeof sessionBus> & {
    requestName(name: string, flags: number, done: () => void): void;
    exportInterface(object: object, path: string, description: object): void;
    sendSignal(path: string, from: string, name: string, types: string, values: unknown[]): void;
  };
  const requestBusName = (name: string) =>
    new Promise<void>((resolve) => bus.requestName(name, 0, () => resolve()));
  const settings = 'org.freedesktop.portal.Settings';
  const portal = '/org/freedesktop/portal/desktop';
  // The answer is a variant inside another variant, while `changeColorScheme` wraps its value only
  // once. Here 1 means dark.
  bus.exportInterface({ Read: () => ['v', ['u', 1]] }, portal, {
    name: settings,
    methods: { Read: ['ss', 'v'] },
    signals: {},
    properties: {},
  });
  const revealed: string[] = [];
  const fileManager = 'org.freedesktop.FileManager1';
  const showItems = (addresses: string[]) => {
    revealed.push(...addresses);
  };
  bus.exportInterface({ ShowItems: showItems }, '/org/freedesktop/FileManager1', {
    name: fileManager,
    methods: { ShowItems: ['ass', ''] },
    signals: {},
    properties: {},
  });
  // Claims the names after exporting the objects, so that whoever finds a name can call its
  // methods. Signals need the names too, because `onSignal` subscribes to a single `sender`.
  await requestBusName(fileManager);
  await requestBusName('org.freedesktop.portal.Desktop');
  await requestBusName('org.freedesktop.login1');
  return {
    revealed,
    changeColorScheme: (scheme: number) =>
      bus.sendSignal(portal, settings, 'SettingChanged', 'ssv', [
        'org.freedesktop.appearance',
        'color-scheme',
        ['u', scheme],
      ]),
    prepareForSleep: (isFallingAsleep: boolean) =>
      bus.sendSignal(
        '/org/freedesktop/login1',
        'org.freedesktop.login1.Manager',
        'PrepareForSleep',
        'b',
        [isFallingAsleep],
      ),
  };
}
