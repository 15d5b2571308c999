import { renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import type { ComposerChat } from '../conversation/composer-draft-key';
import { AccountQueryClientProvider } from '../services/cloud/account-query-client';
import { deleteUnsentTexts } from '../services/kept-texts/kept-texts-fixture';

type ChatName = 'new' | 'made' | 'other';

/**
 * Calls one of the composer's hooks as in a new chat. The result lets tests create the chat's conversation, and switch
 * chats or accounts.
 */
export function renderComposerHook<Result>(useHook: (chat: ComposerChat) => Result) {
  const activeConversationIdRef = { current: null as string | null };
  const chats: Record<ChatName, ComposerChat> = {
    new: { scopeKey: 'new', conversationId: null, activeConversationIdRef },
    made: { scopeKey: 'made', conversationId: 'c1', activeConversationIdRef },
    other: { scopeKey: 'other', conversationId: 'c2', activeConversationIdRef: { current: 'c2' } },
  };
  let accountId = 'ada';
  deleteUnsentTexts(accountId);
  const wrapper = ({ children }: { children: ReactNode }) => (
    <AccountQueryClientProvider accountId={accountId}>{children}</AccountQueryClientProvider>
  );
  const page = renderHook(({ chat }: { chat: ChatName }) => useHook(chats[chat]), {
    initialProps: { chat: 'new' },
    wrapper,
  });
  return {
    held: () => page.result.current,
    /** Simulates that the service has created the conversation, while the page's URL doesn't contain its id yet. */
    makeConversation() {
      activeConversationIdRef.current = 'c1';
    },
    show: (chat: ChatName) => page.rerender({ chat }),
    async signIn(next: string) {
      accountId = next;
      page.rerender({ chat: 'new' });
      await Promise.resolve();
    },
  };
}
