/*
 * Tests the search dialog together with the functions that group its results. The cloud calls are
 * replaced by spies, while the dialog, its hooks and the realtime channel run as they are. In the
 * default data, the query "draft" finds three rows in this order: the project, chat "a" by its
 * title, and chat "b" by a message. The tests that use the keyboard depend on that order.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { cloudApi } from '../services/cloud/cloud-api';
import { getSearchTarget } from '../services/navigation/search-target';
import { userRealtimeChannel } from '../services/realtime/user-realtime-channel';
import { ChatSearchModal, getSearchHint } from './chat-search-modal';
import { findProjects, groupSearchResults } from './search-results';

/**
 * A title hit has no message ID, so opening it can't lead to a particular message. All hits belong
 * to project "p".
 */
const hit = (id: string, kind: 'title' | 'message', snippet?: string) => ({
  conversation_id: id,
  title: `Chat ${id}`,
  project_id: 'p',
  updated_at: '2026-01-01T10:00:00',
  match: { kind, snippet, message_id: kind === 'message' ? `m-${id}` : null },
});
/**
 * The name contains "Draft", so that the project is found by the same query as the chats and takes
 * the first row.
 */
const shop = { id: 'p', name: 'Shop for Drafts', conversation_count: 1 } as never;
const props = {
  onClose: vi.fn(),
  onSelectConversation: vi.fn(),
  onSelectProject: vi.fn(),
  onNewConversation: vi.fn(),
};

beforeEach(() => {
  // The callbacks in `props` are shared by all tests, so their recorded calls must be forgotten.
  vi.clearAllMocks();
  // The dialog calls this when the active row changes, and a DOM without layout may lack it.
  Element.prototype.scrollIntoView = () => {};
  vi.spyOn(cloudApi, 'listProjects').mockResolvedValue([shop]);
  vi.spyOn(cloudApi, 'getActorStatuses').mockResolvedValue({});
  // The answer contains only the ID, which lets the tests tell a loaded chat from the summary made
  // out of a hit.
  vi.spyOn(cloudApi, 'getConversation').mockImplementation(async (id) => ({ id }) as never);
  vi.spyOn(cloudApi, 'listConversations').mockResolvedValue({
    conversations: [],
    total: 0,
  } as never);
  // Chat "a" is found twice but gets a single row under the titles, which leaves only "b" in the
  // other section.
  vi.spyOn(cloudApi, 'searchConversations').mockResolvedValue({
    results: [hit('a', 'title'), hit('a', 'message', 'my draft'), hit('b', 'message', 'a draft')],
  });
});
// Unmounting also removes the dialog's key listener from the document, where it would react to the
// keys of the next test.
afterEach(cleanup);

it('finds a project named “Invoices” in a Turkish locale, which lowercases "I" to "ı"', () => {
  const { toLocaleLowerCase } = String.prototype;
  vi.spyOn(String.prototype, 'toLocaleLowerCase').mockImplementation(function asTurkish(
    this: string,
  ) {
    // Calls the saved original, since calling the method by name would run this mock again without
    // end.
    return toLocaleLowerCase.call(this, 'tr');
  });
  expect(findProjects([{ name: 'Invoices' } as never], 'inv')).toHaveLength(1);
  // Clearing the mocks before each test forgets their calls but would leave the Turkish
  // lowercasing in place.
  vi.restoreAllMocks();
});

it('shows each chat once, with its first two matching passages', () => {
  // Chat "b" has three matching messages, of which the third must be dropped. The title and the
  // message of "a" must be merged into one entry.
  const { titles, messages } = groupSearchResults(
    'draft',
    [
      hit('a', 'title'),
      hit('b', 'message', 'Why drafts stay'),
      hit('a', 'message', 'A draft'),
      hit('b', 'message', 'Two drafts'),
      hit('b', 'message', 'Three drafts'),
    ],
    [],
    [],
  );
  const shown = [...titles, ...messages].map(({ conversation, shortcut, passages }) => [
    conversation.id,
    shortcut,
    ...passages.map(({ text }) => text),
  ]);
  expect(shown).toEqual([
    ['a', 1, 'A draft'],
    ['b', 2, 'Why drafts stay', 'Two drafts'],
  ]);
});

it('shows the first prompt of a chat as a passage, even if the title is the same', () => {
  const { titles } = groupSearchResults(
    'chat',
    [hit('a', 'title'), hit('a', 'message', 'Chat a')],
    [],
    [],
  );
  expect(titles[0]?.passages).toMatchObject([
    { text: 'Chat a', hit: { match: { message_id: 'm-a' } } },
  ]);
});

it('marks the matches that the service reports, even if they differ from the query', () => {
  // Positions count whole characters, so the emoji is one, and 2 to 9 is "Run npm". The other
  // range begins inside that one and ends past the text; it is cut to 9 to 14, which is " test".
  // The ranges are also given out of order.
  const match = {
    kind: 'message' as const,
    snippet: '🙂 Run npm test',
    highlights: [
      { start: 6, end: 99 },
      { start: 2, end: 9 },
    ],
  };
  // The backticks and the double space don't occur in the snippet, so a plain search for the query
  // would mark nothing.
  const { messages } = groupSearchResults(
    '`npm`  test',
    [{ ...hit('a', 'message'), match }],
    [],
    [],
  );
  const marked = messages[0]?.passages.map(({ text, matches }) =>
    matches.map(({ start, end }) => text.slice(start, end)),
  );
  expect(marked).toEqual([['Run npm', ' test']]);
});

it('opens a chat at the passage that the user clicks, even if the title matches, too', async () => {
  const found = hit('a', 'message', 'my draft');
  const highlights = [{ start: 3, end: 8 }];
  vi.mocked(cloudApi.searchConversations).mockResolvedValue({
    results: [hit('a', 'title'), { ...found, match: { ...found.match, highlights } }],
  });
  render(
    <QueryClientProvider client={new QueryClient()}>
      <ChatSearchModal open {...props} />
    </QueryClientProvider>,
  );
  const field = await screen.findByLabelText('Search projects and chats');
  fireEvent.change(field, { target: { value: 'Draft' } });
  // The project's name is marked too, but as "Draft" with a capital letter, so this finds only the
  // passage.
  fireEvent.click(await screen.findByText('draft', { selector: 'mark' }));
  await waitFor(() => expect(props.onSelectConversation).toHaveBeenCalledTimes(1));
  expect(getSearchTarget()).toMatchObject({ messageId: 'm-a', text: 'draft' });
  // A click on the title uses the title hit, which has no message ID, and so the earlier target
  // must be gone.
  fireEvent.click(screen.getByText('Chat a'));
  await waitFor(() => expect(props.onSelectConversation).toHaveBeenCalledTimes(2));
  expect(getSearchTarget()).toBeNull();
});

it.each([
  [{ query: '', isEmpty: true }, /^No chats yet/],
  [{ query: '', isEmpty: true, error: 'Away.' }, /^Couldn't load recent chats — Away/],
  [{ query: 'a', isEmpty: true }, /at least two/],
  [{ query: 'ab', isEmpty: true }, /^No results/],
  [{ query: 'ab', isEmpty: true, isLoading: true }, null],
  [{ query: 'ab', isEmpty: false }, null],
])('the chat search in the state %o shows the hint %s', (state, hint) => {
  // The state comes last so that it can override the defaults.
  const text = getSearchHint({ isLoading: false, error: null, ...state });
  if (hint) expect(text).toMatch(hint);
  else expect(text).toBeNull();
});

it('opens the chat at the matching message when it is chosen by keyboard', async () => {
  render(
    <QueryClientProvider client={new QueryClient()}>
      <ChatSearchModal open {...props} />
    </QueryClientProvider>,
  );
  const field = await screen.findByLabelText('Search projects and chats');
  // The leading space is trimmed for the search, but it matters for the edit further below.
  fireEvent.change(field, { target: { value: ' draft' } });
  await screen.findByText('In chats (1)');
  screen.getByRole('dialog', { name: 'Search' });
  expect(screen.getByRole('button', { name: 'Open project Shop for Drafts' }).dataset.active).toBe(
    'true',
  );
  // Going up from the first row wraps around to the last one, chat "b".
  fireEvent.keyDown(field, { key: 'ArrowUp' });
  fireEvent.keyDown(field, { key: 'Enter' });
  // The chat is still loading, so this Enter ends an empty prompt instead of choosing again.
  // `fireEvent` returns false because the default action was prevented.
  expect(fireEvent.keyDown(document.body, { key: 'Enter' })).toBe(false);
  await waitFor(() => expect(props.onSelectConversation).toHaveBeenCalledTimes(1));
  expect(props.onSelectConversation).toHaveBeenCalledWith(
    { id: 'b' },
    { submittedPrompts: [], unsubmittedText: '' },
  );
  expect(getSearchTarget()).toMatchObject({ conversationId: 'b', messageId: 'm-b' });
  expect(props.onClose).toHaveBeenCalled();

  // The first chat never finishes loading, so the second shortcut can work only if the first
  // choice was cancelled.
  vi.mocked(cloudApi.getConversation).mockReturnValueOnce(new Promise(() => {}));
  fireEvent.keyDown(field, { key: '1', ctrlKey: true });
  // The text no longer starts with " draft", so it counts as a new search and cancels the choice.
  fireEvent.change(field, { target: { value: 'draft' } });
  fireEvent.keyDown(field, { key: '2', ctrlKey: true });
  await waitFor(() => expect(props.onSelectConversation).toHaveBeenCalledTimes(2));
  expect(getSearchTarget()).toMatchObject({ conversationId: 'b' });
});

it('prompts that the user types in the search dialog while the selected chat is loading are passed on to that chat', async () => {
  render(
    <QueryClientProvider client={new QueryClient()}>
      <ChatSearchModal open {...props} />
    </QueryClientProvider>,
  );
  const field = await screen.findByLabelText('Search projects and chats');
  fireEvent.change(field, { target: { value: 'draft' } });
  const row = (await screen.findByText('Chat a')).closest('button') as HTMLButtonElement;
  let answer = (_: never) => {};
  vi.mocked(cloudApi.getConversation).mockReturnValueOnce(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  // `fireEvent.click` doesn't move the focus as a real click does, so the row is focused by hand.
  row.focus();
  expect(document.activeElement).toBe(row);
  fireEvent.click(row);
  expect(document.activeElement).toBe(field);
  fireEvent.change(field, { target: { value: 'draftBuild it' } });
  // Ends the first prompt. What is typed after it is handed over as unsubmitted text.
  fireEvent.keyDown(field, { key: 'Enter' });
  fireEvent.change(field, { target: { value: 'draftBuild itTest it' } });
  await act(async () => answer({ id: 'a' } as never));
  expect(props.onSelectConversation.mock.calls).toEqual([
    [{ id: 'a' }, { submittedPrompts: ['Build it'], unsubmittedText: 'Test it' }],
  ]);
});

it('the open search results no longer contain a chat or project to which the user has lost access', async () => {
  render(
    <QueryClientProvider client={new QueryClient()}>
      <ChatSearchModal open {...props} />
    </QueryClientProvider>,
  );
  const field = await screen.findByLabelText('Search projects and chats');
  fireEvent.change(field, { target: { value: 'draft' } });
  await screen.findByText('Chat b');
  const change = { action: 'revoked', projectId: 'p', accessRole: 'host' } as const;
  act(() => {
    userRealtimeChannel.emit('conversationAccessChanged', { ...change, conversationId: 'b' });
  });
  expect(screen.queryByText('Chat b')).toBeNull();
  screen.getByText('Chat a');
  // Losing access to a project sends no events for its chats, so they must disappear together with the project.
  act(() => {
    userRealtimeChannel.emit('projectAccessChanged', change);
  });
  // Only the close button is left, which has an icon and no text.
  expect(screen.getAllByRole('button').map(({ textContent }) => textContent)).toEqual(['']);
});
