/*
 * Checks which title a chat gets, and when a chat being created appears in the sidebar. The cases
 * share one first prompt, sent from the page `draft:p:1`.
 */
import { expect, it } from 'vitest';
import type { LatestUserTurn } from '../chat/chat-page-props';
import type { Conversation } from '../services/cloud/conversations/conversation';
import { getChatTitleProps, optimisticChat } from './chat-title';

const chat = (title: string | null): Conversation => ({
  id: 'c1',
  title,
  project_id: null,
  status: 'active',
});
const turn: LatestUserTurn = {
  conversationId: null,
  chatSessionKey: 'draft:p:1',
  projectId: 'p',
  title: 'Mend the totals',
  text: 'Mend the totals, please',
};

// Each row holds the test's name, chat id, session key, loaded chat, expected title, and whether
// that title is temporary. In the third row the chat exists but its title is null; the key still
// equals the prompt's, so 'Mend the totals' stays. In the last row an id without a loaded chat
// counts as loading, which gives ''.
it.each<[string, string | null, string, Conversation | null, string, boolean]>([
  ['by its own title', 'c1', 'draft:p:1', chat('Totals'), 'Totals', false],
  ['by its first prompt', null, 'draft:p:1', null, 'Mend the totals', true],
  [
    'by its first prompt once it has been created',
    'c1',
    'draft:p:1',
    chat(null),
    'Mend the totals',
    true,
  ],
  ['as new if the prompt belongs to another page', null, 'draft:p:2', null, 'New chat', false],
  ['with an empty text until it is loaded', 'c1', 'conversation:c1', null, '', false],
])('titles a chat %s', (_, conversationId, sessionKey, conversation, title, isTemporary) => {
  const selection = { conversationId, sessionKey, page: 'home', inviteToken: null, project: null };
  expect(getChatTitleProps({ ...selection, page: 'home' }, conversation, turn)).toEqual({
    conversationTitle: title,
    isConversationTitleTemporary: isTemporary,
  });
});

it('optimisticChat creates a sidebar entry for a new chat only if the chat is not archived', () => {
  const selection = { conversationId: 'c1', sessionKey: 'draft:p:1', inviteToken: null };
  // Only the status varies. The chat's own title 'A' must not appear, because the entry takes its
  // title from the prompt.
  const shown = (status: Conversation['status']) =>
    optimisticChat({ ...selection, page: 'home', project: null }, { ...chat('A'), status }, turn);
  expect(shown('active')).toMatchObject({ title: 'Mend the totals' });
  expect(shown('archived')).toBeNull();
});
