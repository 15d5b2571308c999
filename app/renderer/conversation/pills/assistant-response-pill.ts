import type { AssistantResponsePill, ContextAction } from './context-pill';
import { fitContextPillText } from './context-pill-budget';
import { contextPillPreview } from './pill-preview';
import { newContextPillId } from './selected-text-pill';

export interface QuotedAnswer {
  action: ContextAction;
  messageId: string;
  text: string;
  blocks: readonly { blockId: string }[];
}

/** Creates the context item that quotes an answer in a prompt. Returns null if the answer has no text. */
export function buildAssistantResponseContext({
  action,
  messageId,
  text,
  blocks,
}: QuotedAnswer): AssistantResponsePill | null {
  if (!text.trim()) return null;
  const fitted = fitContextPillText(text, 0);
  return {
    kind: 'assistant_response',
    id: newContextPillId(),
    createdAt: Date.now(),
    text: fitted.text,
    preview: contextPillPreview(fitted.text),
    sourceMessageId: messageId,
    sourceBlockIds: blocks.map(({ blockId }) => blockId),
    action,
    originalCharCount: text.length,
    truncated: fitted.truncated,
  };
}
