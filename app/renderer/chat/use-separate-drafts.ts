import { type RefObject, useMemo, useState, useSyncExternalStore } from 'react';
import { AttachmentDrafts } from '../attachments/attachment-drafts';
import { DraftStore } from '../composer/settings/draft-store';
import { ContextPillDrafts } from '../quotes/context-pill-drafts';
import { usePromptDrafts } from '../services/cloud/account-query-client';
import {
  addCommandIdToDraftKey,
  composerDraftScopeKey,
  removeCommandIdFromDraftKey,
} from '../services/navigation/chat-session-key';
import { createSnapshotStore } from '../services/snapshot-store';

interface NextDraftState {
  separateKey: string | null;
  /** The ID of the conversation that was created for the first prompt. Needed if the user has already left the chat. */
  createdConversationId: string | null;
}

/**
 * While the conversation of a new chat is being created, stores the user's next draft separately. Then moves this draft
 * to the new conversation, even if the user has opened another chat.
 */
export function useNextDraftDuringChatCreation(
  activeConversationIdRef: RefObject<string | null>,
): NextDraftState & {
  startSeparateDrafts(sharedDraftKey: string, commandId: string): void;
  mergeSeparateDrafts(): void;
} {
  const texts = usePromptDrafts(DraftStore);
  const files = usePromptDrafts(AttachmentDrafts);
  const quotes = usePromptDrafts(ContextPillDrafts);
  const [state] = useState(() =>
    createSnapshotStore<NextDraftState>({ separateKey: null, createdConversationId: null }),
  );
  const operations = useMemo(
    () => ({
      startSeparateDrafts(sharedDraftKey: string, commandId: string) {
        if (state.getSnapshot().separateKey) return;
        const separateKey = addCommandIdToDraftKey(sharedDraftKey, commandId);
        for (const drafts of [texts, files, quotes]) drafts.move(sharedDraftKey, separateKey);
        state.publish({ separateKey, createdConversationId: null });
      },
      mergeSeparateDrafts() {
        const { separateKey } = state.getSnapshot();
        if (!separateKey) return;
        const createdConversationId = activeConversationIdRef.current;
        const sharedKey = removeCommandIdFromDraftKey(separateKey);
        state.publish({ separateKey: null, createdConversationId });
        for (const drafts of [files, quotes])
          drafts.move(separateKey, createdConversationId ?? sharedKey);
        // If no conversation was created, moves the text back to the project's draft for new chats. Keeps any text that
        // this draft already contains.
        if (createdConversationId)
          texts.move(separateKey, composerDraftScopeKey(null, createdConversationId));
        else texts.moveBack(separateKey, sharedKey);
      },
    }),
    [texts, files, quotes, state, activeConversationIdRef],
  );
  return { ...useSyncExternalStore(state.subscribe, state.getSnapshot), ...operations };
}
