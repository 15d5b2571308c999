/*
 * Renders the top bar within its session and account providers, against a stubbed cloud service,
 * and checks who may manage a chat, when a typed title is submitted and how participants are
 * summed up. The stub reads the shared list of members when a request arrives, so a test fills
 * that list before it renders. Mocks and members are reset before each test, and the page and the
 * globals are restored after it.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { authChannels } from '../../../shared/channels/auth';
import { createPublishingState } from '../../rail/publishing/publishing-fixture';
import { AccountQueryClientProvider } from '../../services/cloud/account-query-client';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { stubCloudService } from '../../services/cloud/service-fixture';
import { AuthProvider } from '../../services/session/auth-provider';
import { createSessionSnapshot } from '../../services/session/session-fixture';
import { AppTopBar } from './app-top-bar';

/**
 * Without overrides, the chat has neither an access role nor a lineage, which counts as being its
 * owner. The overrides are spread last, so they win over the defaults.
 */
const chat = (facts: Partial<Conversation> = {}): Conversation => ({
  id: 'c1',
  title: 'Totals',
  project_id: 'p1',
  status: 'active',
  user_id: 'ada',
  ...facts,
});
/**
 * Shared by the tests and cleared before each one, so that its calls can be compared as a complete
 * list.
 */
const onRenameSubmit = vi.fn();
const { publishing } = createPublishingState();
let members: object[];

beforeEach(() => {
  vi.clearAllMocks();
  // The stub below closes over the variable, not the array, so a test may assign a new list after
  // this setup has run.
  members = [];
  vi.stubGlobal('CSS', { escape: (text: string) => text });
  const { bridge } = stubCloudService(({ path }) =>
    path.endsWith('/memberships') ? { members, invitations: [] } : {},
  );
  bridge.answer(authChannels.bootstrapSession, () => createSessionSnapshot());
});
// Unmounts first, so that components which are torn down still find the stubbed globals.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

const bar = (conversation: Conversation | null) => (
  <AuthProvider>
    <AccountQueryClientProvider accountId={null}>
      <AppTopBar
        conversation={conversation}
        conversationTitle={conversation?.title ?? 'New chat'}
        isConversationTitleTemporary={false}
        onNewConversation={() => {}}
        onRenameSubmit={onRenameSubmit}
        onArchiveConversation={() => {}}
        onUnarchiveConversation={() => {}}
        onDeleteConversation={() => {}}
        shareProps={{ project: null, onMutated: () => {} }}
        publishing={publishing}
      />
    </AccountQueryClientProvider>
  </AuthProvider>
);
/**
 * Returns null instead of throwing if there is no field, which lets tests assert that renaming is
 * not under way.
 */
const field = () => screen.queryByRole('textbox', { name: 'Rename chat' });

it.each([
  ['the owner', chat(), true],
  ['the owner of an archived chat', chat({ status: 'archived' }), true],
  ['a collaborator', chat({ access_role: 'collaborator' }), false],
  ["the owner of a subagent's chat", chat({ lineage: { relationship: 'subagent' } }), false],
  ['a user in a new chat', null, false],
])('offers %s only the permitted actions', async (_, conversation, isManageable) => {
  render(bar(conversation));
  // A double click is the second way into renaming, next to the menu item, and must follow the
  // same permission.
  fireEvent.doubleClick(screen.getByRole('heading'));
  expect(field() !== null).toBe(isManageable);
  // Ends the renaming if it has begun. Without a field, the key goes to the document, so that both
  // kinds of cases run the same steps.
  fireEvent.keyDown(field() ?? document, { key: 'Escape' });
  await userEvent.click(screen.getByRole('button', { name: 'Chat actions' }));
  const archive = conversation?.status === 'archived' ? 'Unarchive chat' : 'Archive chat';
  const management = isManageable ? ['Rename chat', archive, 'Remove chat'] : [];
  // Compares the complete list, so an additional item or another order fails too.
  expect(screen.getAllByRole('menuitem').map(({ textContent }) => textContent)).toEqual([
    'New chat',
    ...management,
  ]);
});

describe('a new title', () => {
  // The last column is the submitted title, or null for none. Outer spaces are kept, while an
  // unchanged title ('Totals') and a blank one are dropped.
  it.each([
    [' Taxes ', 'Enter', ' Taxes '],
    [' Taxes ', 'blur', ' Taxes '],
    ['Taxes', 'Escape', null],
    ['Totals', 'Enter', null],
    [' ', 'Enter', null],
  ])('typed as %j and ended with %s is submitted as %j', (text, end, submitted) => {
    render(bar(chat()));
    fireEvent.doubleClick(screen.getByRole('heading'));
    const input = field() as HTMLElement;
    fireEvent.change(input, { target: { value: text } });
    if (end !== 'blur') fireEvent.keyDown(input, { key: end });
    // Fired after Enter and Escape too. The exact list of calls below then shows that Enter
    // submits once and that Escape submits nothing.
    fireEvent.blur(input);
    expect(onRenameSubmit.mock.calls).toEqual(submitted === null ? [] : [[submitted]]);
    expect(field()).toBeNull();
  });

  it('is discarded if the title changes elsewhere', () => {
    const { rerender } = render(bar(chat()));
    fireEvent.doubleClick(screen.getByRole('heading'));
    rerender(bar(chat({ title: 'Taxes' })));
    expect(field()).toBeNull();
    // Going back to the first title must not bring the field back, so the renaming has to be
    // cleared and not merely hidden.
    rerender(bar(chat()));
    expect([field(), onRenameSubmit.mock.calls.length]).toEqual([null, 0]);
  });
});

it('the top bar shows three participants of a chat and the number of further ones', async () => {
  // Five members with three shown leave "2 more participants". Ada is the host because the chat's
  // user_id is 'ada', and the one without a display name is shown by email.
  members = ['ada', 'bob', 'cyd', 'dan', 'eve'].map((user_id) => ({
    user_id,
    email: `${user_id}@x.org`,
    display_name: user_id === 'cyd' ? null : user_id,
  }));
  render(bar(chat({ project_id: 'shared' })));
  const stack = await screen.findByRole('group', { name: '5 participants' });
  expect([...stack.children].map((child) => child.getAttribute('aria-label'))).toEqual([
    'ada (Host)',
    'bob',
    'cyd@x.org',
    '2 more participants',
  ]);
});
