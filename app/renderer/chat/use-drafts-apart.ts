import { type RefObject, useMemo, useState, useSyncExternalStore } from 'react';
import { AttachmentDrafts } from '../attachments/attachment-drafts';
import { OpenDrafts } from '../composer/settings/open-drafts';
import { ContextPillDrafts } from '../quotes/context-pill-drafts';
import { useAccountDraft } from '../services/cloud/account-query-client';
import {
  apartScopeKey,
  composerDraftScopeKey,
  sharedScopeKey,
} from '../services/navigation/chat-session-key';
import { createSnapshotStore } from '../services/snapshot-store';

interface Place {
  /** As long as the first prompt of a new chat is on its way. */
  apartKey: string | null;
  /** The conversation that it has made; a page that was left never hears of it otherwise. */
  madeId: string | null;
}

/**
 * What is written in a new chat after its first prompt is the conversation's, and no other new chat's,
 * wherever the user is when that has been made.
 */
export function useDraftsApart(activeConversationIdRef: RefObject<string | null>) {
  const texts = useAccountDraft(OpenDrafts);
  const files = useAccountDraft(AttachmentDrafts);
  const quotes = useAccountDraft(ContextPillDrafts);
  const [place] = useState(() => createSnapshotStore<Place>({ apartKey: null, madeId: null }));
  const operations = useMemo(
    () => ({
      keepApart(scopeKey: string, commandId: string) {
        if (place.getSnapshot().apartKey) return;
        const apartKey = apartScopeKey(scopeKey, commandId);
        for (const drafts of [texts, files, quotes]) drafts.move(scopeKey, apartKey);
        place.publish({ apartKey, madeId: null });
      },
      rejoin() {
        const { apartKey } = place.getSnapshot();
        if (!apartKey) return;
        const madeId = activeConversationIdRef.current;
        const sharedKey = sharedScopeKey(apartKey);
        place.publish({ apartKey: null, madeId });
        for (const drafts of [files, quotes]) drafts.move(apartKey, madeId ?? sharedKey);
        if (madeId) texts.move(apartKey, composerDraftScopeKey(null, madeId));
        else texts.giveBack(apartKey, sharedKey);
      },
    }),
    [texts, files, quotes, place, activeConversationIdRef],
  );
  return { ...useSyncExternalStore(place.subscribe, place.getSnapshot), ...operations };
}
