import type { ContextSourceKind, SelectedTextPill } from './context-pill';
import { contextPillPreview } from './pill-preview';

/** A passage that the user has selected in the transcript. */
export interface SelectedPassage {
  text: string;
  blockId: string;
  sourceKind: ContextSourceKind;
}

export const newContextPillId = (): string =>
  `pill-${Date.now()}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;

export const selectedTextPillFrom = (
  { text, blockId, sourceKind }: SelectedPassage,
  messageId: string,
): SelectedTextPill => ({
  kind: 'selected_text',
  id: newContextPillId(),
  createdAt: Date.now(),
  text,
  preview: contextPillPreview(text),
  comment: '',
  sourceMessageId: messageId,
  sourceBlockId: blockId,
  sourceKind,
  originalCharCount: text.length,
  truncated: false,
});

/** Returns the quoted text, with a note if it was shortened. */
export const pillQuoteText = ({
  text,
  truncated,
  originalCharCount,
}: Pick<SelectedTextPill, 'text' | 'truncated' | 'originalCharCount'>): string =>
  truncated ? `${text} (truncated from ${originalCharCount} chars)` : text;
