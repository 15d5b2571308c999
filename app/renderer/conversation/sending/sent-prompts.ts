/** The number of prompts that this window has sent to each chat. */
const counts = new Map<string, number>();

export const getSentPromptCount = (conversationId: string): number =>
  counts.get(conversationId) ?? 0;

export const incrementSentPromptCount = (conversationId: string) =>
  void counts.set(conversationId, getSentPromptCount(conversationId) + 1);
