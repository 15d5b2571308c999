/*
 * Renders the browser panel on a real BrowserWorkspaceController whose main-process API is
 * replaced by mocks, and checks what the user sees. Before each test, the controller enters a chat
 * and loads a workspace with one tab. The tests then push states through emitState, which follow
 * the same path as events from the main process: through the controller's checks into its view,
 * and from there into the panel. User actions travel the other way and end in the mocked requests.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type {
  BrowserTab,
  BrowserWorkspaceStateSnapshot,
} from '../../../features/browser-workspace/contract/browser-workspace';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { PanelTabs } from '../panel-tabs';
import { PanelTabsProvider } from '../panel-tabs-context';
import { SidePanelStore } from '../state/rail-owner';
import { BrowserWorkspaceController } from './browser-workspace-controller';
import { BrowserWorkspacePanel } from './browser-workspace-panel';
import { GuestHostContext } from './guests/guest-host-context';

type Workspaces = NonNullable<ConstructorParameters<typeof BrowserWorkspaceController>[0]>;

/**
 * Pushes a state whose tab has the given fields; the second argument is merged into the workspace
 * itself, next to the tabs.
 */
let emitState: (tab: Partial<BrowserTab>, preview?: object) => Promise<void>;
const navigateTab = vi.fn();
const refreshTab = vi.fn();
const runPreview = vi.fn();
const askAgent = vi.fn();

beforeEach(async () => {
  vi.clearAllMocks();
  // Grows with each state that is built, because the controller drops a state of the same
  // workspace with a lower revision than the one it holds.
  let revision = 0;
  let listener = (_state: BrowserWorkspaceStateSnapshot) => {};
  const known = {
    tabId: 'a',
    url: 'http://localhost:3000/',
    loadErrorCode: '',
    loadErrorMessage: '',
  };
  // Starts from the known tab each time, so nothing carries over from an earlier call. That is why
  // emitState({}) clears a load error and also removes the preview fields.
  const stateWith = (tab: Partial<BrowserTab>, preview = {}) => {
    const tabs = [Object.assign({ ...known }, tab)];
    const activeTabId = tabs[0]?.tabId;
    return { workspaceId: 'w', revision: ++revision, tabs, activeTabId, ...preview } as never;
  };
  const answer = async () => ({ success: true, workspaceId: 'w', state: stateWith({}) });
  const browser = new BrowserWorkspaceController({
    onPreviewStateChanged: () => () => {},
    // Captures the controller's own handler, so that emitted states pass through its workspace and
    // revision checks.
    onStateChanged: (next: typeof listener) => {
      listener = next;
      return () => {};
    },
    resolveForConversation: answer,
    getState: answer,
    navigateTab,
    refreshTab,
    runPreview,
  } as unknown as Workspaces);
  navigateTab.mockImplementation(answer);
  // The act call lets React finish rendering before the test looks at the screen.
  emitState = (...news) => act(async () => listener(stateWith(...news)));
  // A project ID is enough for the chat to have a browser. With neither ID nor path, resolving
  // would stop early and there would be no tab to test.
  browser.enter({ conversationKey: 'c', projectId: 'p', projectPath: null }, 'c');
  // Makes sure that the workspace is there when the panel is first rendered.
  await browser.whenResolved();
  render(
    <PlatformProvider>
      <PanelTabsProvider value={new PanelTabs(new SidePanelStore(null), browser)}>
        <GuestHostContext value={{ registerForegroundTarget: () => () => {} }}>
          <BrowserWorkspacePanel
            isOpen
            isElsewhere={false}
            onAskAgent={askAgent}
            pageMarking={null}
          />
        </GuestHostContext>
      </PanelTabsProvider>
    </PlatformProvider>,
  );
});

// Unmounts the panel, so that queries on the screen can't match elements of an earlier test.
afterEach(cleanup);

const address = () => screen.getByRole<HTMLInputElement>('textbox', { name: 'Address' });
const type = (value: string) => {
  address().focus();
  fireEvent.change(address(), { target: { value } });
};

it('the browser’s address field keeps typed text until the address opens or the user switches tabs', async () => {
  type('localhost:40');
  // The page moves on by itself while the user is typing, which must not overwrite the typed text.
  await emitState({ url: 'http://localhost:3000/next' });
  expect(address().value).toBe('localhost:40');
  // Refuses only the next navigation. The later one gets the successful default answer again.
  navigateTab.mockResolvedValueOnce({ success: false, error: 'Only http and https URLs.' });
  await act(async () => void fireEvent.submit(address()));
  expect(navigateTab.mock.calls[0]).toEqual([
    { workspaceId: 'w', tabId: 'a', url: 'http://localhost:40' },
  ]);
  screen.getByText('Only http and https URLs.');
  expect(address().value).toBe('localhost:40');
  // The emitted state contains just tab 'b', which is therefore the active one. The text typed for
  // tab 'a' gives way to the new tab's address.
  await emitState({ tabId: 'b', url: 'http://localhost:5000/' });
  expect(address().value).toBe('http://localhost:5000/');
  await act(async () => void fireEvent.submit(address()));
  expect(navigateTab).toHaveBeenLastCalledWith({
    workspaceId: 'w',
    tabId: 'b',
    url: 'http://localhost:5000/',
  });
  expect(screen.queryByText('Only http and https URLs.')).toBeNull();
  // Opening a page must move the focus to it.
  expect(document.activeElement).toBe(screen.getByRole('region', { name: 'Page' }));
});

it('clicking the browser’s address field selects the address even while its page is loading', async () => {
  // This promise never settles, so the navigation stays under way for the rest of the test.
  navigateTab.mockReturnValueOnce(new Promise(() => {}));
  type('localhost:3000/slow');
  await act(async () => void fireEvent.submit(address()));
  await emitState({ url: 'http://localhost:3000/slow' });
  const selected = () =>
    address().value.slice(address().selectionStart ?? 0, address().selectionEnd ?? 0);
  // Puts a bare caret after the fourth character, so the full selection checked below can only
  // come from the click.
  address().setSelectionRange(4, 4);
  fireEvent.click(address());
  expect(selected()).toBe('localhost:3000/slow');
  act(() => address().blur());
  act(() => address().focus());
  // After the field has lost and regained focus, it shows the tab's full address including the
  // scheme, and all of it is selected.
  expect([address().value, selected()]).toEqual(Array(2).fill('http://localhost:3000/slow'));
});

it('the browser’s error page stays visible while the page is loading again', async () => {
  const failed = { loadErrorCode: '-102', loadErrorMessage: 'ERR_CONNECTION_REFUSED' };
  await emitState(failed);
  let answer = (_answer: object) => {};
  // Keeps the reload pending and hands its resolve function to the test, which decides when the
  // answer arrives.
  refreshTab.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  fireEvent.click(screen.getByText('Try again'));
  // The tab reports no error while it reloads. The notice stays because the panel remembers which
  // tab is being retried.
  await emitState({});
  screen.getByRole('heading', { name: 'Trying again…' });
  await emitState(failed);
  // The failed answer makes refreshTab throw, and the error page appends the message to its
  // description.
  await act(async () => answer({ success: false, error: 'ERR_CONNECTION_REFUSED' }));
  screen.getByText(/Retry failed: ERR_CONNECTION_REFUSED/);
  fireEvent.click(screen.getByText('Ask agent to fix'));
  expect(askAgent.mock.calls[0]?.[0]).toContain('preview at http://localhost:3000 is not');
  // No retry is under way any more, so a tab without an error now removes the notice.
  await emitState({});
  expect(screen.queryByRole('alert')).toBeNull();
});

it('an empty browser tab can start the project’s app, and shows why the app didn’t respond', async () => {
  const failed = { loadErrorCode: '-102', loadErrorMessage: 'ERR_CONNECTION_REFUSED' };
  const previewConfig = { expectedUrl: 'http://localhost:3000/' };
  const logsTail = ['up', 'http://localhost:3000/ answered with status 401.'];
  const lastError = 'Preview readiness timed out.';
  const previewRuntime = { phase: 'failed', expectedUrl: null, lastError, logsTail };
  // The tab's address matches the configured one and the app isn't running, so the panel shows the
  // start page instead of the general error page.
  await emitState(failed, { previewConfig, previewRuntime });
  screen.getByText(/did not answer in time\. .* status 401/);
  // This log line only repeats the message, so it must not be added as a detail. The anchored
  // pattern below checks that.
  const silent = {
    ...previewRuntime,
    logsTail: ['http://localhost:3000/ did not answer in time.'],
  };
  await emitState(failed, { previewConfig, previewRuntime: silent });
  screen.getByText(/^The project’s app did not answer in time\.$/);
  // The detail has to be the line with the error, not simply the last line of the log.
  const ended = {
    lastError: 'Preview exited before becoming ready (exit 1)',
    logsTail: ['> dev', "Error: Cannot find module 'tea'", 'Node.js v24'],
  };
  await emitState(failed, { previewConfig, previewRuntime: { ...previewRuntime, ...ended } });
  screen.getByText(/stopped while it was starting\. Error: Cannot find module 'tea'$/);
  fireEvent.click(screen.getByText('Ask agent'));
  expect(askAgent.mock.lastCall?.[0]).toMatch(/stopped while it was starting\. Check its log/);
  // Here the last log line becomes the message itself, and the line before it becomes the detail.
  const notInstalled = {
    ...previewRuntime,
    ...ended,
    logsTail: ['sh: 1: npx: not found', 'The app’s packages could not be installed.'],
  };
  await emitState(failed, { previewConfig, previewRuntime: notInstalled });
  screen.getByText('The app’s packages could not be installed. sh: 1: npx: not found');
  runPreview.mockReturnValueOnce(new Promise(() => {}));
  await act(async () => void fireEvent.click(screen.getByText('Try again')));
  expect(runPreview).toHaveBeenCalledWith('w');
  // Trying again starts the app; reloading the tab would be no use while nothing is running.
  expect(refreshTab).not.toHaveBeenCalled();
  // Port 4000 doesn't match the configured port 3000, so this counts as an ordinary failed page.
  const moved = { ...failed, url: 'http://localhost:4000/' };
  await emitState(moved, { previewConfig, previewRuntime });
  screen.getByText('Preview server isn’t responding');
  // The usual port was taken when the app started, so the app uses this one.
  const previewAddress = 'http://localhost:4000/';
  await emitState(moved, { previewConfig, previewRuntime, previewAddress });
  screen.getByText(/did not answer in time/);
});

it('the browser shows a warning while another program uses the port of the project’s app', async () => {
  const previewConfig = { expectedUrl: 'http://localhost:3000/' };
  const lastError = 'Preview port conflict.';
  const previewRuntime = { phase: 'failed', expectedUrl: null, lastError, logsTail: [] };
  // The page on port 5000 is unaffected by a conflict on port 3000. The tab has no load error in
  // this test, since the other program does answer.
  await emitState({ url: 'http://localhost:5000/' }, { previewConfig, previewRuntime });
  expect(screen.queryByText(/doesn’t show your chat’s version/)).toBeNull();
  await emitState({}, { previewConfig, previewRuntime });
  screen.getByText(/doesn’t show your chat’s version/);
  screen.getByText(/^The port is in use by another program/);
  const ofChat = {
    ...previewRuntime,
    lastError: 'Preview port conflict with another chat.',
  };
  await emitState({}, { previewConfig, previewRuntime: ofChat });
  screen.getByText(/^The port is in use by another chat’s preview/);
  // Without the conflict in lastError, a stopped preview alone gives no reason for a warning.
  const stopped = { ...previewRuntime, phase: 'stopped', lastError: null };
  await emitState({}, { previewConfig, previewRuntime: stopped });
  expect(screen.queryByText(/doesn’t show your chat’s version/)).toBeNull();
  await emitState({}, { previewConfig, previewRuntime: stopped, isPreviewReplaced: true });
  screen.getByText('Start preview');
  await emitState({}, { previewConfig, previewRuntime });
  // Revision 0 is older than the state on screen, so the controller ignores it and the answer
  // leaves the view unchanged.
  const state = { workspaceId: 'w', revision: 0 };
  runPreview.mockResolvedValueOnce({ success: true, state });
  await act(async () => void fireEvent.click(screen.getByText('Try again')));
  expect(runPreview).toHaveBeenCalledWith('w');
  const running = { ...previewRuntime, phase: 'running', expectedUrl: 'http://localhost:3000/' };
  await emitState({}, { previewConfig, previewRuntime: running });
  expect(screen.queryByText(/doesn’t show your chat’s version/)).toBeNull();
  // The app is running but still carries the conflict with another chat, which calls for a
  // different warning about shared data.
  const beside = { ...running, lastError: ofChat.lastError };
  await emitState({}, { previewConfig, previewRuntime: beside });
  screen.getByText(/may show another chat’s data/);
  await emitState({ url: 'http://localhost:5000/' }, { previewConfig, previewRuntime: beside });
  expect(screen.queryByText(/may show another chat’s data/)).toBeNull();
});

it('the notice about signing in again doesn’t reappear for other pages after the user has dismissed it', async () => {
  await emitState({}, { hasMovedPages: true });
  fireEvent.click(screen.getByRole('button', { name: 'Dismiss' }));
  // Tab 'b' replaces tab 'a', so the dismissal has to outlast the tab on which it was made.
  await emitState({ tabId: 'b' }, { hasMovedPages: true });
  expect(screen.queryByText(/sign in again/)).toBeNull();
});
