/*
 * Quotes a passage while a separate draft is in use, and checks under which key the quote is
 * stored in the end. In the table, `made` is the ID of the created conversation, null if creating
 * it failed, or undefined for a crash.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import { selectedTextPillFrom } from '../conversation/pills/selected-text-pill';
import { recoverOutgoingPrompts } from '../conversation/sending/outgoing-prompt';
import { useContextPills } from '../quotes/use-context-pills';
import { AccountQueryClientProvider } from '../services/cloud/account-query-client';
import { getUnsentTexts } from '../services/kept-texts/texts-of-account';
import { useNextDraftDuringChatCreation } from './use-separate-drafts';

const SHARED = 'p:new-conversation';

const passage = { text: 'A slow loop', blockId: 'b1', sourceKind: 'assistant_markdown' } as const;

it.each([
  ['that chat', 'c1', 'c1'],
  ['the next new chat if the conversation could not be created', null, SHARED],
  ['the next new chat after a crash', undefined, SHARED],
])(
  'text that the user quotes while a new chat is being created is added to the draft of %s',
  (_, made, place) => {
    // Each case gets its own account, such as "for c1" or "for null", so that stored quotes of one
    // case don't appear in another.
    const accountId = `for ${made}`;
    const activeConversationIdRef = { current: null as string | null };
    const { result, unmount } = renderHook(
      () => {
        const apart = useNextDraftDuringChatCreation(activeConversationIdRef);
        // Quotes go to the separate key while there is one, and to the shared key before and
        // after.
        const scopeKey = apart.separateKey ?? SHARED;
        const chat = {
          scopeKey,
          conversationId: apart.createdConversationId,
          activeConversationIdRef,
        };
        return { ...apart, ...useContextPills(chat) };
      },
      {
        wrapper: ({ children }) => (
          <AccountQueryClientProvider accountId={accountId}>{children}</AccountQueryClientProvider>
        ),
      },
    );
    // Both functions read the current state when they are called, so the ones from the first
    // render still work after the key has changed.
    const { startSeparateDrafts: keepApart, mergeSeparateDrafts: rejoin } = result.current;
    act(() => keepApart(SHARED, 'cmsg-1'));
    act(() => void result.current.addSelectedTextPill(selectedTextPillFrom(passage, 'm1')));
    const kept = getUnsentTexts(accountId);
    expect(kept.read('quotes', SHARED)).toBeNull();

    // A crash is imitated by unmounting without a merge. The recovery then has to find the
    // separate draft by the account alone.
    if (made === undefined) {
      unmount();
      recoverOutgoingPrompts(accountId);
    } else {
      activeConversationIdRef.current = made;
      act(rejoin);
    }
    // Lists the quotes under all keys, so the test also fails if a copy stays under the separate
    // key.
    expect(kept.list('quotes')).toEqual([[place, expect.stringContaining(passage.text)]]);
  },
);
