import { truncateText } from '../../../../base/common/truncate-text';
import {
  type BrowserAnnotationPill,
  CONTEXT_PILL_MAX_CHARS,
  CONTEXT_PILLS_MAX_TOTAL_CHARS,
  type ContextPill,
} from './context-pill';
import { frameSelectedTextComment } from './selected-text-comment';
import { serializeContextPill } from './serialize-context-pill';

/** What a mark on a page takes when its picture, and a word on that, have come. */
const annotationSize = (pill: BrowserAnnotationPill): number =>
  JSON.stringify(
    serializeContextPill({
      ...pill,
      screenshotAttachmentId: pill.screenshotAttachmentId ?? `att_${'0'.repeat(32)}`,
      warning: pill.warning ?? 'image_too_large',
    }),
  ).length;

function sizeOf(pill: ContextPill): number {
  if (pill.kind === 'browser_annotation') return annotationSize(pill);
  if (pill.kind === 'assistant_response') return pill.text.length;
  return frameSelectedTextComment(pill.comment, pill.text).length;
}

/** How much of a prompt's room for context these take. */
export const measureContextPills = (pills: readonly ContextPill[]): number =>
  pills.reduce((size, pill) => size + sizeOf(pill), 0);

export interface FittedText {
  text: string;
  truncated: boolean;
  /** Null when there is no room at all. */
  remainingTotalAfter: number | null;
}

/** `reserve` is what goes along with the text and takes its room from the same pill. */
export function fitContextPillText(text: string, used: number, reserve = 0): FittedText {
  const room = CONTEXT_PILLS_MAX_TOTAL_CHARS - used - reserve;
  const fitted = truncateText(text, Math.max(0, Math.min(CONTEXT_PILL_MAX_CHARS - reserve, room)));
  return {
    text: fitted,
    truncated: fitted.length < text.length,
    remainingTotalAfter: room > 0 ? room - fitted.length : null,
  };
}
