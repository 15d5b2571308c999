import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { useLatest } from '../../kit/use-latest';
import { readCachedConversation } from '../records/conversation-metadata';
import type { OpenConversation } from '../use-open-conversation';
import { ConversationOpener, type OpeningPage } from './open-conversation';

interface EnsureConversationInputs
  extends Omit<OpeningPage, 'createdConversationId' | 'heldConversation' | 'presence' | 'adopt'> {
  open: OpenConversation;
}

/** Returns a function that provides the page's conversation, and creates it if necessary. */
export function useGetOrCreateConversation({
  open,
  ...page
}: EnsureConversationInputs): ConversationOpener['ensureConversation'] {
  const client = useQueryClient();
  // The `ConversationOpener` is created only once, so it must read the page's current values through this function.
  const latest = useLatest<OpeningPage>({
    ...page,
    createdConversationId: () => open.locallyCreatedConversationIdRef.current,
    heldConversation: (id) => readCachedConversation(client, id),
    presence: open.presence,
    adopt({ id }) {
      open.locallyCreatedConversationIdRef.current = id;
      open.activeConversationIdRef.current = id;
    },
  });
  const [opener] = useState(() => new ConversationOpener(latest));
  return opener.ensureConversation;
}
