import { truncateText } from '../../../../base/common/truncate-text';
import {
  type BrowserAnnotationPill,
  CONTEXT_PILL_MAX_CHARS,
  CONTEXT_PILLS_MAX_TOTAL_CHARS,
  type ContextPill,
  isAnnotation,
  MAX_CONTEXT_PILLS,
  type SelectedTextPill,
} from './context-pill';
import { fitContextPillText, measureContextPills } from './context-pill-budget';
import { contextPillPreview } from './pill-preview';
import { frameSelectedTextComment, MAX_COMMENT_CHARS } from './selected-text-comment';

export const MAX_ANNOTATIONS = 5;

/**
 * The context items of a composer. Functions that change them return the new list, or null if the change isn't
 * possible.
 */
export interface ComposerPills {
  pills: ContextPill[];
  /** The items of prompts that are being sent. They are hidden, but still count toward the limits. */
  reserved: ContextPill[][];
}

type ChangedPills = ContextPill[] | null;

export const NO_PILLS: ComposerPills = { pills: [], reserved: [] };

const listAll = ({ pills, reserved }: ComposerPills): ContextPill[] => [
  ...pills,
  ...reserved.flat(),
];
/** Returns the context items as they are stored on this device. Screenshots are left out. */
export const getStorablePills = (pills: readonly ContextPill[]): ContextPill[] =>
  pills.map((pill) => {
    if (!isAnnotation(pill)) return pill;
    const { attachmentLocalId, screenshotAttachmentId, ...mark } = pill;
    return { ...mark, warning: mark.warning ?? 'upload_failed' };
  });

export const shortenComment = (comment: string): string =>
  truncateText(comment.trim(), MAX_COMMENT_CHARS);

/** Returns a quoted passage with a new comment. Shortens its text if the prompt has no room for both. */
function fitSelectedText(
  pill: SelectedTextPill,
  comment: string,
  others: readonly ContextPill[],
): SelectedTextPill | null {
  const frame = frameSelectedTextComment(comment, '').length;
  const { text, truncated } = fitContextPillText(pill.text, measureContextPills(others), frame);
  if (!text) return null;
  return {
    ...pill,
    text,
    comment,
    preview: contextPillPreview(text),
    truncated: pill.truncated || truncated,
  };
}

export function addSelectedText(current: ComposerPills, pill: SelectedTextPill): ChangedPills {
  const isHeld = current.pills.some(
    (other) =>
      other.kind === 'selected_text' &&
      other.sourceMessageId === pill.sourceMessageId &&
      other.sourceBlockId === pill.sourceBlockId &&
      other.text === pill.text,
  );
  const all = listAll(current);
  if (isHeld || all.length >= MAX_CONTEXT_PILLS) return null;
  const added = fitSelectedText(pill, shortenComment(pill.comment), all);
  return added && [...current.pills, added];
}

export function changeSelectedTextComment(
  current: ComposerPills,
  id: string,
  comment: string,
): ChangedPills {
  const pill = current.pills.find((other) => other.id === id);
  if (pill?.kind !== 'selected_text') return null;
  const others = listAll(current).filter((other) => other !== pill);
  const changed = fitSelectedText(pill, shortenComment(comment), others);
  return changed && current.pills.map((other) => (other === pill ? changed : other));
}

/** Adds an annotation, or returns null if it doesn't fit. Unlike a quoted text, it is never shortened. */
export function addAnnotation(current: ComposerPills, pill: BrowserAnnotationPill): ChangedPills {
  const all = listAll(current);
  const marks = all.filter(isAnnotation);
  const isHeld = marks.some(
    ({ annotationId, target }) =>
      annotationId === pill.annotationId || target.id === pill.target.id,
  );
  const isFull = all.length >= MAX_CONTEXT_PILLS || marks.length >= MAX_ANNOTATIONS;
  return isHeld || isFull || !isWithinLimits([...all, pill]) ? null : [...current.pills, pill];
}

export function changeAnnotationComment(
  current: ComposerPills,
  annotationId: string,
  comment: string,
): ChangedPills {
  const pills = current.pills.map((pill) =>
    isAnnotation(pill) && pill.annotationId === annotationId
      ? { ...pill, comment: truncateText(comment, MAX_COMMENT_CHARS) }
      : pill,
  );
  return isWithinLimits(listAll({ ...current, pills })) ? pills : null;
}

export function changeAnnotation(
  current: ComposerPills,
  id: string,
  changes: Partial<BrowserAnnotationPill>,
): ChangedPills {
  if (!current.pills.some((pill) => isAnnotation(pill) && pill.id === id)) return null;
  const pills = current.pills.map((pill) =>
    isAnnotation(pill) && pill.id === id ? { ...pill, ...changes } : pill,
  );
  return isWithinLimits(listAll({ ...current, pills })) ? pills : null;
}

const isWithinLimits = (all: ContextPill[]): boolean =>
  measureContextPills(all) <= CONTEXT_PILLS_MAX_TOTAL_CHARS &&
  all.every((pill) => !isAnnotation(pill) || measureContextPills([pill]) <= CONTEXT_PILL_MAX_CHARS);
