/*
 * Checks the rules for the main window against a fake desktop shell: where its page may navigate,
 * what it may embed, how onboarding changes its size, which key press closes a tab, and what the
 * quit confirmation says. Pure functions are tested with tables. The other tests attach the real
 * guards or IPC handlers to a fresh fake window, act as the page or the user would, and then read
 * the state that the fake has recorded.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { windowChannels } from '../../shared/channels/window';
import { isCloseTabShortcut } from '../../shared/window-shortcuts';
import { createFakeDesktopShell } from '../../shell/fake';

import {
  decideNavigation,
  type GuestPageManager,
  setupMainWindowNavigationGuards,
} from './navigation-guards';
import { getQuitConfirmationTexts } from './quit-confirmation-page';
import { setupWindowControlIpc } from './window-controls';

afterEach(() => vi.restoreAllMocks());

/**
 * Accepts no guest and does nothing. Tests spread it and replace just the method they are about.
 */
const noGuests: GuestPageManager = {
  acceptsPartition: () => false,
  onGuestAttached: () => {},
  onRendererReloading: () => {},
};

/**
 * Has the size limits of normal use, so that a test can see onboarding change them.
 */
function openWindow() {
  const shell = createFakeDesktopShell();
  const window = shell.windows.create({ title: 'Vostrel', width: 1200, height: 800 });
  window.setMinimumSize(1200, 640);
  return { shell, window };
}

it.each([
  ['https://app/x', 'https://app/x?a#b', 'allow'],
  ['https://app/x', 'https://app/y', 'open-outside'],
  ['https://app/x', 'mailto:a@b.c', 'refuse'],
  ['https://app/x', 'http://', 'refuse'],
  ['about:blank', 'https://app/x', 'allow'],
  ['', 'https://app/x', 'open-outside'],
] as const)(
  'navigating the main window from %s to %s results in the decision “%s”',
  (current, target, verdict) => {
    expect(decideNavigation(current, target)).toBe(verdict);
  },
);

describe('the page in the main window', () => {
  it('cannot leave the interface, and opens web links in the system browser', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const { shell, window } = openWindow();
    const reloading = vi.fn();
    setupMainWindowNavigationGuards({
      shell,
      window,
      guestKeeper: () => ({ ...noGuests, onRendererReloading: reloading }),
    });
    const { contents } = window;
    await contents.load(shell.windows.interfaceUrl);
    // Loading the interface also counts as a reload, which the guest manager has to hear about.
    expect(reloading).toHaveBeenCalledOnce();

    expect(await contents.navigate('https://example.com/a')).toBe(false);
    expect(await contents.navigate(`${shell.windows.interfaceUrl}other`)).toBe(false);
    const { interfaceUrl } = shell.windows;
    // The last two must not reach the system browser: the interface's own address, and `x`, which
    // isn't a URL.
    for (const url of ['https://example.com/b', 'mailto:a@b.c?attach=x', interfaceUrl, 'x']) {
      contents.requestNewWindow({ url });
    }
    // The mail link arrives without `?attach=x`, so a page can't pass extra fields to the mail
    // program. The blocked `other` page is missing too. Sorting makes the order of the requests
    // irrelevant.
    expect(shell.opener.openedUrls.toSorted()).toEqual([
      'https://example.com/a',
      'https://example.com/b',
      'mailto:a@b.c',
    ]);
  });

  it('can embed an Electron webview only with the session partition of an existing browser workspace', () => {
    const { shell, window } = openWindow();
    const known = 'persist:browser-workspace-bws_1';
    setupMainWindowNavigationGuards({
      shell,
      window,
      guestKeeper: () => ({ ...noGuests, acceptsPartition: (partition) => partition === known }),
    });
    // Starts from a request that is accepted, so each refusal below is caused by the single
    // property that it changes.
    const attach = (request: object) =>
      window.contents.attachGuest({ partition: known, ...request });
    expect(attach({})).toBeDefined();
    for (const request of [
      { source: 'https://example.com' },
      { allowsPopups: false },
      { partition: 'persist:browser-workspace-bws_2' },
      { partition: 'persist:other' },
    ]) {
      expect(attach(request)).toBeUndefined();
    }
  });
});

it('the window is small during onboarding, and has its previous size again afterwards', async () => {
  const { shell, window } = openWindow();
  setupWindowControlIpc(shell, () => window);
  // Differs from the initial 1200 × 800, so that restoring the creation size by mistake would fail
  // the test.
  window.setBounds({ x: 10, y: 20, width: 1400, height: 900 });
  const setOnboarding = (enabled: boolean) => shell.call(windowChannels.setOnboardingMode, enabled);

  expect(await setOnboarding(true)).toBe(true);
  // The minimum width falls from 1200 to 960, without which the window could not become narrower,
  // while the minimum height rises from 640 to 720.
  expect(window.minimumSize).toEqual({ width: 960, height: 720 });
  expect(window.isResizable).toBe(false);
  expect(await shell.call(windowChannels.toggleMaximize)).toBe(false);
  // A value that isn't a boolean changes nothing and returns the current state, which is still
  // `true`.
  expect(await setOnboarding('yes' as unknown as boolean)).toBe(true);

  window.setBounds({ x: 0, y: 0, width: 960, height: 720 });
  expect(await setOnboarding(false)).toBe(false);
  expect(window.bounds()).toEqual({ x: 10, y: 20, width: 1400, height: 900 });

  // Simulates that the user maximizes the window. Restoring it must bring back the earlier size, not the size of the
  // screen.
  window.setBounds({ x: 0, y: 0, width: 1920, height: 1080 });
  window.maximize();
  await setOnboarding(true);
  // The window doesn't stay maximized during onboarding, so leaving has to rely on the flag
  // remembered on entry.
  expect(window.isMaximized()).toBe(false);
  const normal = { x: 10, y: 20, width: 1200, height: 800 };
  // Stands for the size that the system gives back. If the 1920 × 1080 bounds had been remembered,
  // leaving would overwrite this one.
  window.setBounds(normal);
  await setOnboarding(false);
  expect(window.bounds()).toEqual(normal);
  expect(window.isMaximized()).toBe(true);
  // The same call returned `false` during onboarding. Now it works again and returns the new
  // full-screen state.
  expect(await shell.call(windowChannels.toggleMaximize)).toBe(true);
  expect(window.isFullScreen()).toBe(true);
});

describe('isCloseTabShortcut', () => {
  // Without changes this is a plain W with no modifier, so each row states just what matters to
  // it.
  const key = (change: object) => ({
    type: 'keyDown' as const,
    key: 'w',
    code: 'KeyW',
    keyCode: 87,
    control: false,
    shift: false,
    alt: false,
    meta: false,
    isAutoRepeat: false,
    ...change,
  });
  // The key code decides, not the physical key. A Cyrillic layout reports `ц` but still has code
  // 87, so it matches. With `z` and code 90 it doesn't, although `code` is still `KeyW`. macOS
  // needs Meta, the other platforms need Control without Meta.
  it.each([
    [{ control: true }, 'linux', true],
    [{ control: true, key: 'W' }, 'win32', true],
    [{ control: true, key: 'ц' }, 'linux', true],
    [{ control: true, key: 'z', keyCode: 90 }, 'linux', false],
    [{ meta: true }, 'darwin', true],
    [{ control: true }, 'darwin', false],
    [{ meta: true, shift: true }, 'darwin', false],
    [{ control: true, meta: true }, 'linux', false],
    [{ control: true, type: 'keyUp' }, 'linux', false],
  ] as const)('for the key press %j on %s, returns %s', (change, platform, expected) => {
    expect(isCloseTabShortcut(key(change), platform)).toBe(expected);
  });
});

// The facts combine: lost drafts are named before the stopped agents, whereas a handoff replaces
// the sentence about agents unless an update is being installed.
it.each([
  [{ restart: false }, 'Quitting stops running agents and subagents on this computer.'],
  [
    { restart: true, losesUnsentText: true },
    'Unsent drafts and prompts couldn’t be saved and will be lost. The disk may be full. Restarting stops running agents and subagents on this computer.',
  ],
  [
    { restart: true, interruptsHandoff: true },
    'A local/cloud handoff is still in progress. Restarting interrupts it, and you’ll need to retry.',
  ],
  [
    { restart: true, installingUpdate: true, interruptsHandoff: true },
    'Vostrel will install the update and reopen. Running agents and subagents will stop. The active handoff will need to be retried.',
  ],
])('the quit confirmation for %j says: %s', (facts, message) => {
  expect(getQuitConfirmationTexts(facts).message).toBe(message);
});
