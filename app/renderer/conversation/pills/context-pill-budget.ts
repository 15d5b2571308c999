import { truncateText } from '../../../../base/common/truncate-text';
import {
  type BrowserAnnotationPill,
  CONTEXT_PILL_MAX_CHARS,
  CONTEXT_PILLS_MAX_TOTAL_CHARS,
  type ContextPill,
} from './context-pill';
import { frameSelectedTextComment } from './selected-text-comment';
import { serializeContextPill } from './serialize-context-pill';

/**
 * Returns the number of characters that an annotation takes up in the prompt. Reserves space for a screenshot's ID and
 * a warning, because both may be added later.
 */
const getAnnotationSize = (pill: BrowserAnnotationPill): number =>
  JSON.stringify(
    serializeContextPill({
      ...pill,
      screenshotAttachmentId: pill.screenshotAttachmentId ?? `att_${'0'.repeat(32)}`,
      warning: pill.warning ?? 'image_too_large',
    }),
  ).length;

function getSize(pill: ContextPill): number {
  if (pill.kind === 'browser_annotation') return getAnnotationSize(pill);
  if (pill.kind === 'assistant_response') return pill.text.length;
  return frameSelectedTextComment(pill.comment, pill.text).length;
}

/** Returns the total size of the context items in characters, which is limited for each prompt. */
export const measureContextPills = (pills: readonly ContextPill[]): number =>
  pills.reduce((size, pill) => size + getSize(pill), 0);

export interface FittedText {
  text: string;
  truncated: boolean;
  remainingTotalAfter: number | null;
}

/**
 * Shortens the text of a context item to the available space. `used` is the total size of all other items, and
 * `reserve` is space to keep free, for example for a comment.
 */
export function fitContextPillText(text: string, used: number, reserve = 0): FittedText {
  const room = CONTEXT_PILLS_MAX_TOTAL_CHARS - used - reserve;
  const fitted = truncateText(text, Math.max(0, Math.min(CONTEXT_PILL_MAX_CHARS - reserve, room)));
  return {
    text: fitted,
    truncated: fitted.length < text.length,
    remainingTotalAfter: room > 0 ? room - fitted.length : null,
  };
}
