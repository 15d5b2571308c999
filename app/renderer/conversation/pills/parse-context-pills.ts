import { isRecord } from '../../../../base/common/is-record';
import { hasText, nonEmptyText } from '../../../../base/common/non-empty-text';
import type { ContextAction, ContextPill } from './context-pill';
import { isContextSourceKind } from './context-source-kinds';
import { parseBrowserAnnotationPill } from './parse-browser-annotation';
import { makePillPreview } from './pill-preview';
import { MAX_COMMENT_CHARS, splitSelectedTextComment } from './selected-text-comment';

const ACTIONS: readonly unknown[] = ['explain', 'summarize', 'review'] satisfies ContextAction[];

const isCount = (value: unknown): value is number => Number.isFinite(value) && Number(value) >= 0;

function parsePill(payload: unknown, index: number): ContextPill | null {
  if (!isRecord(payload)) return null;
  const { kind, text, source_message_id, original_char_count, truncated, comment } = payload;
  if (kind === 'browser_annotation') return parseBrowserAnnotationPill(payload, index);
  if (!hasText(text) || !hasText(source_message_id)) return null;
  const facts = {
    id:
      [payload.id, payload.client_context_id].find(hasText) ??
      `projection-${kind}-${source_message_id}-${index}`,
    createdAt: Date.now(),
    text,
    preview: hasText(payload.preview) ? payload.preview : makePillPreview(text),
    sourceMessageId: source_message_id,
    originalCharCount: isCount(original_char_count) ? original_char_count : text.length,
    truncated: truncated === true,
  };
  if (kind === 'selected_text') {
    const { source_block_id, source_kind } = payload;
    if (!hasText(source_block_id) || !isContextSourceKind(source_kind)) return null;
    const given = typeof comment === 'string' ? comment.slice(0, MAX_COMMENT_CHARS) : '';
    return {
      kind,
      ...facts,
      ...splitSelectedTextComment({ ...facts, comment: given }),
      sourceBlockId: source_block_id,
      sourceKind: source_kind,
    };
  }
  if (kind !== 'assistant_response' || !ACTIONS.includes(payload.action)) return null;
  const blocks = Array.isArray(payload.source_block_ids) ? payload.source_block_ids : [];
  const sourceBlockIds = blocks.filter((id) => nonEmptyText(id) !== null);
  return sourceBlockIds.length > 0
    ? { kind, ...facts, sourceBlockIds, action: payload.action as ContextAction }
    : null;
}

/** Parses the context items of a command. Leaves out invalid ones, and returns null if none are left. */
export function parseContextPills(payloads: unknown): ContextPill[] | null {
  if (!Array.isArray(payloads)) return null;
  const pills = payloads.map(parsePill).filter((pill) => pill !== null);
  return pills.length > 0 ? pills : null;
}
