/** Reads a conversation ahead of its opening; the protected one is never dropped for it. */
export type PrefetchConversation = (
  conversationId: string,
  getProtectedConversationId: () => string | null,
) => void;
