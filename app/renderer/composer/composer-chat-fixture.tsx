import { renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import type { ComposerChat } from '../conversation/composer-place';
import { AccountQueryClientProvider } from '../services/cloud/account-query-client';
import { forgetAllTexts } from '../services/kept-texts/kept-texts-fixture';

type ChatName = 'new' | 'made' | 'other';

/** An account's window, in which a new chat gets its conversation, and can be left for another one. */
export function openComposer<Held>(useHeld: (chat: ComposerChat) => Held) {
  const activeConversationIdRef = { current: null as string | null };
  const chats: Record<ChatName, ComposerChat> = {
    new: { scopeKey: 'new', conversationId: null, activeConversationIdRef },
    made: { scopeKey: 'made', conversationId: 'c1', activeConversationIdRef },
    other: { scopeKey: 'other', conversationId: 'c2', activeConversationIdRef: { current: 'c2' } },
  };
  let accountId = 'ada';
  forgetAllTexts(accountId);
  const wrapper = ({ children }: { children: ReactNode }) => (
    <AccountQueryClientProvider accountId={accountId}>{children}</AccountQueryClientProvider>
  );
  const page = renderHook(({ chat }: { chat: ChatName }) => useHeld(chats[chat]), {
    initialProps: { chat: 'new' },
    wrapper,
  });
  return {
    held: () => page.result.current,
    /** The service has made it; the page's address does not name it yet. */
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
