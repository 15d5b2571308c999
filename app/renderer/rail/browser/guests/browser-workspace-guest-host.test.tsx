/*
 * Renders the guest host against a fake desktop bridge and checks when page elements are created,
 * kept, placed, registered and removed. Workspace snapshots reach the host either as its
 * currentWorkspace prop or as stateChanged events, and the tests dispatch the life cycle events of
 * a page by hand on its element. Results are read from the document and from the requests that the
 * bridge recorded. Timers are faked, so a retry delay passes only when a test advances the clock.
 */
import { act, cleanup, fireEvent, render } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createFakeDesktopBridge, type FakeBridge } from '../../../../bridge/fake-bridge';
import {
  type BrowserWorkspaceStateSnapshot,
  BROWSER_WORKSPACE_IPC as channels,
} from '../../../../features/browser-workspace/contract/browser-workspace';
import { BrowserWorkspaceGuestHost } from './browser-workspace-guest-host';
import { type GuestHost, useBrowserWorkspaceGuestHost } from './guest-host-context';

let fake: FakeBridge;
/**
 * Grows with every snapshot and isn't reset between tests, so a later snapshot never repeats an
 * earlier revision.
 */
let revision = 0;

const snapshot = (change: Partial<BrowserWorkspaceStateSnapshot> = {}) =>
  ({
    workspaceId: 'bws_1',
    partition: 'persist:browser-workspace-bws_1',
    visible: true,
    activeTabId: 'tab_1',
    tabs: [tab()],
    revision: ++revision,
    ...change,
  }) as BrowserWorkspaceStateSnapshot;
const tab = (change = {}) => ({
  tabId: 'tab_1',
  url: 'https://example.com/',
  isLoading: false,
  loadErrorMessage: '',
  ...change,
});

/**
 * Hands the host from the context to the test on each render, so that the test can register a
 * foreground target itself.
 */
function Panel({ onHost }: { onHost(host: GuestHost): void }) {
  onHost(useBrowserWorkspaceGuestHost());
  return null;
}

/**
 * Queries the document anew on every call, because a page that restarts after a crash gets a new
 * element.
 */
const guests = () => [...document.querySelectorAll<HTMLElement>('guest-page')];
const guest = () => guests()[0] as HTMLElement;
const sent = (channel: { name: string }) =>
  fake.sent.filter((each) => each.channel === channel.name).map(({ args }) => args[0]);

let nextId = 0;
/**
 * The id must be on the element before the event is dispatched: the listener starts the
 * registration at once and reads contentsId from the element.
 */
async function attach(element = guest()) {
  Object.assign(element, { contentsId: ++nextId });
  await act(async () => void element.dispatchEvent(new CustomEvent('guest-attached')));
}
const die = () =>
  act(async () => void guest().dispatchEvent(new CustomEvent('guest-process-gone')));
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const report = (state: BrowserWorkspaceStateSnapshot) =>
  act(async () => fake.emit(channels.stateChanged, state));

beforeEach(() => {
  vi.useFakeTimers();
  nextId = 0;
  fake = createFakeDesktopBridge();
  vi.stubGlobal('DesktopBridge', fake.bridge);
  const answer = () => ({ success: true as const, state: snapshot() });
  fake.answer(channels.registerGuest, answer);
  fake.answer(channels.unregisterGuest, answer);
  fake.answer(channels.updateGuestViewport, () => ({ success: true }));
  Element.prototype.getAnimations = () => [];
});
// Unmounting comes first, while the fake timers and the stubbed bridge are still in place, because
// removing a page clears its retry timer and may send an unregister request.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('a page keeps running while another chat is on screen, until its browser tab is closed', async () => {
  render(<BrowserWorkspaceGuestHost currentWorkspace={null}>chat</BrowserWorkspaceGuestHost>);
  await report(snapshot());
  const first = guest();
  expect(first.getAttribute('partition')).toBe('persist:browser-workspace-bws_1');
  // No panel has been measured yet, so the page gets the default size.
  expect([first.style.width, first.style.height]).toEqual(['480px', '720px']);
  await attach();
  expect(sent(channels.registerGuest)).toEqual([
    {
      workspaceId: 'bws_1',
      tabId: 'tab_1',
      webContentsId: 1,
      viewportWidth: 480,
      viewportHeight: 720,
    },
  ]);

  await report(snapshot({ tabs: [tab({ title: 'New' }), tab({ tabId: 'tab_2' })] as never }));
  expect(guests()).toHaveLength(2);
  // A new title or a second tab must not recreate the first page: its component is keyed by the
  // tab id, which stays the same.
  expect(guest()).toBe(first);
  // A tab change in another chat's browser. It must not affect the page under test.
  const other = { workspaceId: 'bws_2', tabs: [tab({ tabId: 'tab_3' })] as never };
  await report(snapshot(other));
  await report(snapshot());
  expect(guest()).toBe(first);
  await report(snapshot({ ...other, visible: false }));
  await report(snapshot({ tabs: [] }));
  expect(guests()).toEqual([]);
  // Only the page of tab_1 was ever attached and registered, so exactly one unregister request is
  // expected although three tabs had elements.
  expect(sent(channels.unregisterGuest)).toMatchObject([{ webContentsId: 1 }]);
});

it('if a tab is closed while its page is still being registered, the page is unregistered afterwards', async () => {
  let answer = () => {};
  fake.answer(
    channels.registerGuest,
    () =>
      new Promise((resolve) => {
        // Holds back the reply until the test calls answer(), which keeps the registration pending
        // while the component unmounts.
        answer = () => resolve({ success: true, state: snapshot() });
      }),
  );
  const { unmount } = render(
    <BrowserWorkspaceGuestHost currentWorkspace={snapshot()}>chat</BrowserWorkspaceGuestHost>,
  );
  await attach();
  unmount();
  // Before the reply arrives, the view has no registered id, so removing the page sends nothing.
  // The late reply then finds that its element is gone and unregisters the id.
  expect(sent(channels.unregisterGuest)).toEqual([]);
  answer();
  // Advancing by 0 ms moves no timer forward but lets the pending promise callbacks run.
  await pass(0);
  expect(sent(channels.unregisterGuest)).toMatchObject([{ webContentsId: 1 }]);
});

it('a crashed page is restarted automatically up to three times, and then only when the user reloads it', async () => {
  const show = (isLoading: boolean) => (
    <BrowserWorkspaceGuestHost currentWorkspace={snapshot({ tabs: [tab({ isLoading })] as never })}>
      chat
    </BrowserWorkspaceGuestHost>
  );
  const { rerender } = render(show(false));
  // The delay doubles from 250 ms. One millisecond before it ends there must be no element, and at
  // the full delay there must be one again. The three waits add up to 1750 ms, well inside the
  // 30-second window, so the next crash counts as the fourth.
  for (const delay of [250, 500, 1000]) {
    await attach();
    await die();
    await pass(delay - 1);
    expect(guests()).toEqual([]);
    await pass(1);
    expect(guests()).toHaveLength(1);
  }
  await die();
  await pass(60_000);
  expect(guests()).toEqual([]);
  // The change of isLoading from false to true is what counts as a reload by the user.
  rerender(show(true));
  expect(guests()).toHaveLength(1);
});

it('the web page of the active browser tab covers the browser panel, and is hidden when the panel closes', async () => {
  let host: GuestHost | undefined;
  const take = (found: GuestHost) => {
    host = found;
  };
  render(
    <BrowserWorkspaceGuestHost currentWorkspace={snapshot()}>
      <Panel onHost={take} />
    </BrowserWorkspaceGuestHost>,
  );
  const element = document.createElement('div');
  document.body.append(element);
  // The fractional left edge shows that positions are rounded to whole pixels: 700.4 becomes
  // 700px.
  element.getBoundingClientRect = () => new DOMRect(700.4, 80, 480, 600);
  const onInteraction = vi.fn();
  const onLeave = vi.fn();
  let takeAway = () => {};
  await act(async () => {
    takeAway =
      host?.registerForegroundTarget({
        element,
        workspaceId: 'bws_1',
        onInteraction,
        onLeave,
      }) ?? takeAway;
  });
  const { style } = guest();
  expect([style.position, style.left, style.top, style.width]).toEqual([
    'fixed',
    '700px',
    '80px',
    '480px',
  ]);
  expect(guest().inert).toBe(false);
  for (const workspaceId of ['bws_1', 'bws_2']) {
    fake.emit(channels.guestInteraction, { workspaceId, tabId: 'tab_1', type: 'pointer' });
  }
  // Two interactions were emitted, but the one from bws_2 doesn't belong to the registered target
  // and is ignored.
  expect(onInteraction).toHaveBeenCalledOnce();
  fireEvent.keyDown(guest(), { key: 'F6' });
  expect(onLeave).toHaveBeenCalledOnce();

  await report(snapshot({ tabs: [tab({ loadErrorMessage: 'ERR_FAILED' })] as never }));
  // The page keeps its place in the panel, but a load error makes its tab inactive, so the page
  // can't take input.
  expect(guest().inert).toBe(true);
  await act(async () => takeAway());
  expect(style.position).toBe('absolute');
  // A hidden page must keep the size that it last had on screen.
  expect(style.width).toBe('480px');
  expect(style.height).toBe('600px');
  element.remove();
});

it('when the web page of a browser tab has loaded, the keyboard focus moves from the browser panel to the page', async () => {
  let host: GuestHost | undefined;
  const take = (found: GuestHost) => {
    host = found;
  };
  const load = (isLoading: boolean) => report(snapshot({ tabs: [tab({ isLoading })] as never }));
  render(
    <BrowserWorkspaceGuestHost
      currentWorkspace={snapshot({ tabs: [tab({ isLoading: true })] as never })}
    >
      <Panel onHost={take} />
    </BrowserWorkspaceGuestHost>,
  );
  const element = document.createElement('div');
  document.body.append(element);
  element.getBoundingClientRect = () => new DOMRect(700, 80, 480, 600);
  await act(async () => void host?.registerForegroundTarget({ element, workspaceId: 'bws_1' }));
  // Makes both elements focusable, since neither a plain div nor the guest element takes the focus
  // by default.
  for (const each of [element, guest()]) each.tabIndex = 0;
  element.focus();
  expect(document.activeElement).toBe(element);
  await load(false);
  expect(document.activeElement).toBe(guest());
  await load(true);
  // A page that is hidden while it loads is blurred, so the focus falls back to the body. The view
  // remembers this and returns the focus once the page can be shown again.
  expect(document.activeElement).toBe(document.body);
  // The page's document has loaded, and only images or other parts of it are missing.
  await report(snapshot({ tabs: [tab({ isLoading: true, hasDocument: true })] as never }));
  expect(document.activeElement).toBe(guest());
  element.remove();
});
