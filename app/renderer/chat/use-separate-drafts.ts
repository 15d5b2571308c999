import { type RefObject, useMemo, useState, useSyncExternalStore } from 'react';
import { AttachmentDrafts } from '../attachments/attachment-drafts';
import { DraftStore } from '../composer/settings/draft-store';
import { ContextPillDrafts } from '../quotes/context-pill-drafts';
import { useAccountDraft } from '../services/cloud/account-query-client';
import {
  composerDraftScopeKey,
  getDraftKeyWhileSending,
  getSharedDraftKey,
} from '../services/navigation/chat-session-key';
import { createSnapshotStore } from '../services/snapshot-store';

interface DraftPlace {
  /** The key of the separate drafts, which exist while the first prompt of a new chat is being sent. Null otherwise. */
  apartKey: string | null;
  /** The ID of the conversation that was created for the first prompt. Needed if the user has already left the chat. */
  madeId: string | null;
}

/**
 * Stores what the user writes in separate drafts while the first prompt of a new chat creates the conversation. The
 * drafts then move to the conversation, even if the user has opened another chat.
 */
export function useSeparateDraftsForNewChat(activeConversationIdRef: RefObject<string | null>) {
  const texts = useAccountDraft(DraftStore);
  const files = useAccountDraft(AttachmentDrafts);
  const quotes = useAccountDraft(ContextPillDrafts);
  const [place] = useState(() => createSnapshotStore<DraftPlace>({ apartKey: null, madeId: null }));
  const operations = useMemo(
    () => ({
      keepApart(scopeKey: string, commandId: string) {
        if (place.getSnapshot().apartKey) return;
        const apartKey = getDraftKeyWhileSending(scopeKey, commandId);
        for (const drafts of [texts, files, quotes]) drafts.move(scopeKey, apartKey);
        place.publish({ apartKey, madeId: null });
      },
      rejoin() {
        const { apartKey } = place.getSnapshot();
        if (!apartKey) return;
        const madeId = activeConversationIdRef.current;
        const sharedKey = getSharedDraftKey(apartKey);
        place.publish({ apartKey: null, madeId });
        for (const drafts of [files, quotes]) drafts.move(apartKey, madeId ?? sharedKey);
        if (madeId) texts.move(apartKey, composerDraftScopeKey(null, madeId));
        else texts.moveBack(apartKey, sharedKey);
      },
    }),
    [texts, files, quotes, place, activeConversationIdRef],
  );
  return { ...useSyncExternalStore(place.subscribe, place.getSnapshot), ...operations };
}
