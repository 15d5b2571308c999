/*
 * Rebuilds context pills from the untyped payloads of a command. `parsePill` picks a parser by
 * `kind`, and each parser returns null for an item it can't accept, so one invalid item doesn't
 * affect the others. Both kinds of quotes share `parseQuote` and then add their own required
 * fields.
 */
import { isRecord } from '../../../../base/common/is-record';
import { getTextOrNull, hasText } from '../../../../base/common/non-empty-text';
import type { ContextAction, ContextPill } from './context-pill';
import { isContextSourceKind } from './context-source-kinds';
import { parseBrowserAnnotationPill } from './parse-browser-annotation';
import { makePillPreview } from './pill-preview';
import { MAX_COMMENT_CHARS, splitSelectedTextComment } from './selected-text-comment';

const ACTIONS: readonly unknown[] = ['explain', 'summarize', 'review'] satisfies ContextAction[];

/**
 * Zero is accepted. For a negative number, NaN or a string, `parseQuote` uses the length of the
 * text instead.
 */
const isCount = (value: unknown): value is number => Number.isFinite(value) && Number(value) >= 0;

/** Parses the properties that all quotes from an answer have. Returns null if a required one is missing. */
function parseQuote(payload: Record<string, unknown>, index: number) {
  // Without an id in the payload, one is derived from kind, message and position, such as
  // `projection-selected_text-m1-0`.
  const { kind, text, source_message_id, original_char_count } = payload;
  if (!hasText(text) || !hasText(source_message_id)) return null;
  const defaultId = `projection-${kind}-${source_message_id}-${index}`;
  return {
    id: [payload.id, payload.client_context_id].find(hasText) ?? defaultId,
    createdAt: Date.now(),
    text,
    preview: hasText(payload.preview) ? payload.preview : makePillPreview(text),
    sourceMessageId: source_message_id,
    originalCharCount: isCount(original_char_count) ? original_char_count : text.length,
    truncated: payload.truncated === true,
  };
}

function parseSelectedText(payload: Record<string, unknown>, index: number): ContextPill | null {
  const quote = parseQuote(payload, index);
  const { comment, source_block_id, source_kind } = payload;
  if (!quote || !hasText(source_block_id) || !isContextSourceKind(source_kind)) return null;
  // A comment may arrive in its own field or framed within the text. If this one is empty,
  // `splitSelectedTextComment` looks for a frame: 63 characters that combine "abc" and "Hello"
  // become that comment and a text of 5. Its result is spread after `quote`, so that text, preview
  // and counts describe the passage alone.
  const ownComment = typeof comment === 'string' ? comment.slice(0, MAX_COMMENT_CHARS) : '';
  return {
    kind: 'selected_text',
    ...quote,
    ...splitSelectedTextComment({ ...quote, comment: ownComment }),
    sourceBlockId: source_block_id,
    sourceKind: source_kind,
  };
}

function parseQuotedAnswer(payload: Record<string, unknown>, index: number): ContextPill | null {
  const quote = parseQuote(payload, index);
  if (!quote || !ACTIONS.includes(payload.action)) return null;
  // Anything but an array counts as empty, and entries without text are dropped. A quoted answer
  // needs at least one block id that remains.
  const blockIds = Array.isArray(payload.source_block_ids) ? payload.source_block_ids : [];
  const sourceBlockIds = blockIds.filter((id) => getTextOrNull(id) !== null);
  if (sourceBlockIds.length === 0) return null;
  const action = payload.action as ContextAction;
  return { kind: 'assistant_response', ...quote, sourceBlockIds, action };
}

function parsePill(payload: unknown, index: number): ContextPill | null {
  if (!isRecord(payload)) return null;
  switch (payload.kind) {
    case 'browser_annotation':
      return parseBrowserAnnotationPill(payload, index);
    case 'selected_text':
      return parseSelectedText(payload, index);
    case 'assistant_response':
      return parseQuotedAnswer(payload, index);
    default:
      return null;
  }
}

/** Parses the context items of a command. Leaves out invalid ones, and returns null if none are left. */
export function parseContextPills(payloads: unknown): ContextPill[] | null {
  if (!Array.isArray(payloads)) return null;
  // `map` runs before `filter`, so the index in a derived id is the position in the command, even
  // if earlier items are dropped.
  const pills = payloads.map(parsePill).filter((pill) => pill !== null);
  return pills.length > 0 ? pills : null;
}
