/*
 * Tests which messages the hook requests, which responses it applies and how it returns to the
 * latest messages. Requests stay pending until a test settles them by hand, so that responses can
 * arrive in any order. The thread and the viewport are mocks that only record calls, while the
 * search target and the route are the real modules.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { SearchWindow } from '../../conversation/actor/actor-state';
import { searchRequests } from '../../services/cloud/conversations/search-requests';
import { navigateTo } from '../../services/navigation/route-history';
import { getSearchTarget, setSearchTarget } from '../../services/navigation/search-target';
import { createSampleRows } from './page/sample-rows';
import { useSearchHistoryWindow } from './use-search-history-window';

const around = vi.spyOn(searchRequests, 'getMessagesAround');
const viewport = {
  followLatest: vi.fn(),
  navigateToSection: vi.fn(),
  expectSection: vi.fn(),
};
const applySearchWindow = vi.fn();
const exitSearchWindow = vi.fn();
const messages = createSampleRows(0, 10);

let requests: { messageId: string; signal?: AbortSignal; give(): void; fail(): void }[];

beforeEach(() => {
  vi.clearAllMocks();
  requests = [];
  // The mock doesn't react to the abort signal, so even an aborted request can still be answered.
  // The answer carries its message ID, which shows whose response was applied.
  around.mockImplementation(
    (_conversation, messageId, _before, _after, signal) =>
      new Promise((resolve, reject) => {
        const fail = () => reject(new Error('gone'));
        requests.push({ messageId, signal, give: () => resolve({ for: messageId }), fail });
      }),
  );
  // The search target and the route live outside the hook, so unmounting it doesn't reset them.
  setSearchTarget('c1', null);
  navigateTo('/chat/c1');
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const first = { user_message_id: '', assistant_message_id: 'message-3' };
const last = { user_message_id: 'message-8', assistant_message_id: 'message-9' };
const searchWindow = {
  projection: { commands: [first, last] },
  has_more_before: true,
  has_more_after: false,
} as unknown as SearchWindow;

const open = (window: SearchWindow | null = null) =>
  renderHook(() =>
    useSearchHistoryWindow({
      conversationId: 'c1',
      thread: { messages, applySearchWindow, exitSearchWindow, state: { searchWindow: window } },
      isEnabled: true,
      viewport,
    }),
  );

it('if the user opens two search results in quick succession, the chat shows the messages around the second result', async () => {
  vi.useFakeTimers();
  const { result } = open();
  act(() => setSearchTarget('c1', 'message-2'));
  act(() => setSearchTarget('c1', 'message-4'));
  expect(requests.map(({ messageId, signal }) => [messageId, signal?.aborted])).toEqual([
    ['message-2', true],
    ['message-4', false],
  ]);
  await act(async () => requests[1]?.give());
  // The first request is answered last. By then `request.current` holds the controller of the
  // second one, so `load` drops this answer.
  await act(async () => requests[0]?.give());
  expect(applySearchWindow.mock.calls).toEqual([[{ for: 'message-4' }]]);
  expect(viewport.navigateToSection.mock.calls).toEqual([['row-4']]);
  expect(result.current).toMatchObject({ loading: false, targetKey: 'row-4' });
  // Equals `HIGHLIGHT_MS`, after which the hook's timer clears the highlight and with it the key.
  act(() => void vi.advanceTimersByTime(2500));
  expect(result.current.targetKey).toBeNull();
});

it('loads messages before and after the shown part, and reports a message that no longer exists', async () => {
  const { result } = open(searchWindow);
  act(() => result.current.older());
  act(() => result.current.newer());
  // `newer` prefers the assistant message of the last command, hence message-9 and not message-8.
  // Each direction asks for 40 messages on its own side and none on the other.
  expect(around.mock.calls.map((call) => call.slice(1, 4))).toEqual([
    ['message-3', 40, 0],
    ['message-9', 0, 40],
  ]);
  // Fails the request of `newer`, which is the current one. A failure of the first request would
  // be ignored, because `newer` has replaced it.
  await act(async () => requests[1]?.fail());
  expect(result.current.error).toBe('This message is no longer available.');
});

it('a chat that was opened through a link to an earlier prompt shows that prompt until the user returns to the latest messages', async () => {
  const { result } = open();
  act(() => navigateTo('/chat/other?prompt=message-6'));
  // The prompt belongs to another conversation, so the hook doesn't make it a target.
  expect(getSearchTarget()).toBeNull();
  act(() => navigateTo('/chat/c1?prompt=message-6'));
  expect(getSearchTarget()).toMatchObject({ messageId: 'message-6' });
  act(() => result.current.latest());
  expect(requests[0]?.signal?.aborted).toBe(true);
  expect([window.location.pathname, window.location.search]).toEqual(['/chat/c1', '']);
  expect(getSearchTarget()).toBeNull();
  // Leaving can run twice, once directly from `latest` and once as the effect's cleanup when the
  // target disappears, so the number of calls isn't checked. `followLatest` is called by `latest`
  // alone.
  expect(exitSearchWindow).toHaveBeenCalled();
  expect(viewport.followLatest).toHaveBeenCalledOnce();
  expect(result.current).toMatchObject({ loading: false, error: null });
});
