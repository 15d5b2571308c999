/** The number of prompts that this window has sent to each chat. */
const counts = new Map<string, number>();

export const countPrompts = (conversationId: string): number => counts.get(conversationId) ?? 0;

export const notePrompt = (conversationId: string) =>
  void counts.set(conversationId, countPrompts(conversationId) + 1);
