/*
 * Renders useComposerDraft in a page whose conversation and project can change, and checks which
 * draft it shows. The tests follow a text through the moments when a chat's identity is
 * incomplete: before its conversation exists, and before its project is known. Callbacks taken
 * from an earlier render are called later on purpose, as happens when sending a prompt fails after
 * the page has moved on.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import { AccountQueryClientProvider } from '../../services/cloud/account-query-client';
import { useComposerDraft } from './use-composer-draft';

function openPage(accountId: string) {
  const activeConversationIdRef = { current: null as string | null };
  // The drafts that the page rendered, without immediate repetitions. It shows what an editor
  // would have been given, including short-lived values.
  const given: string[] = [];
  const page = renderHook(
    ({ conversationId, projectId = 'p' }) => {
      const draft = useComposerDraft({
        projectId,
        conversationId,
        activeConversationIdRef,
      });
      if (given.at(-1) !== draft.currentComposerDraft) given.push(draft.currentComposerDraft);
      return draft;
    },
    {
      initialProps: { conversationId: null } as Record<'conversationId', string | null> & {
        projectId?: string | null;
      },
      wrapper: ({ children }) => (
        <AccountQueryClientProvider accountId={accountId}>{children}</AccountQueryClientProvider>
      ),
    },
  );
  return { page, given, activeConversationIdRef, draft: () => page.result.current };
}

it('a suggested text can be inserted into the prompt field again after the user has deleted the text', () => {
  const { draft, given } = openPage('ada');
  act(() => draft().offerText('Suggested'));
  // Typing isn't expected to render the page, so the page still holds 'Suggested' while the stored
  // draft is empty.
  draft().onDraftChange('');
  act(() => draft().offerText('Suggested'));
  // The '' in the middle matters: without it, the page would go from 'Suggested' to 'Suggested',
  // and an editor would see no change.
  expect(given).toEqual(['', 'Suggested', '', 'Suggested']);
});

it('moves the unsent text of a new chat to its conversation, and hides it from other accounts', () => {
  const { draft, page, activeConversationIdRef } = openPage('ben');
  // Keeps the callbacks and the scope key of the new chat, as a prompt being sent would.
  const sentFrom = draft();
  draft().onDraftChange('Second');
  // The conversation exists now, but the page is still rendered with a null id until the rerender
  // below.
  activeConversationIdRef.current = 'c1';
  act(() => sentFrom.restoreDraft(sentFrom.composerScopeKey, 'First'));
  page.rerender({ conversationId: 'c1' });
  expect(draft().currentComposerDraft).toBe('First\n\nSecond');
  // A fresh page of the same account opens a new chat, whose draft must be empty after the move.
  expect(openPage('ben').draft().currentComposerDraft).toBe('');
  const other = openPage('eve');
  other.page.rerender({ conversationId: 'c1' });
  expect(other.draft().currentComposerDraft).toBe('');
});

it("an unsent prompt returns to its chat's draft, even if the chat's project hadn't been loaded when the user sent the prompt", () => {
  const { draft, page } = openPage('fay');
  // An explicit null leaves the project unknown, since the default 'p' applies only to undefined.
  // The next rerender omits the project and thus gets 'p'.
  page.rerender({ conversationId: 'c1', projectId: null });
  const sentFrom = draft();
  page.rerender({ conversationId: 'c1' });
  // The key dates from before the project was known, yet the text must appear in the draft of the
  // chat as it is identified now.
  act(() => sentFrom.restoreDraft(sentFrom.composerScopeKey, 'First'));
  expect(draft().currentComposerDraft).toBe('First');
});
