/*
 * Works out which context pills a composer may hold, within limits on their number and total size.
 * Each change takes the current `HeldPills` and returns a new list of the visible pills or null,
 * without altering its input. The limits are measured over visible and reserved pills together,
 * but only visible ones can be changed. A selected text is shortened to the room that the others
 * leave, while an annotation is never shortened to make room.
 */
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

/** What a composer holds of context. Each change answers the new list, or null for a refusal. */
export interface HeldPills {
  pills: ContextPill[];
  /** Those of sends in flight: out of sight, but still counted. */
  reserved: ContextPill[][];
}

type Change = ContextPill[] | null;

export const NO_PILLS: HeldPills = { pills: [], reserved: [] };

const allOf = ({ pills, reserved }: HeldPills): ContextPill[] => [...pills, ...reserved.flat()];
/** As they are after the window's end, which the picture of a marked page does not outlast. */
export const lastingPills = (pills: readonly ContextPill[]): ContextPill[] =>
  pills.map((pill) => {
    if (!isAnnotation(pill)) return pill;
    // Both ids of the picture are dropped. A warning that is already there stays, so
    // `capture_failed` isn't replaced by `upload_failed`.
    const { attachmentLocalId, screenshotAttachmentId, ...mark } = pill;
    return { ...mark, warning: mark.warning ?? 'upload_failed' };
  });

export const cutComment = (comment: string): string =>
  truncateText(comment.trim(), MAX_COMMENT_CHARS);

/** The pill with that comment, and as much of its text as there is room for beside the others. */
function fitted(
  pill: SelectedTextPill,
  comment: string,
  others: readonly ContextPill[],
): SelectedTextPill | null {
  // The comment is sent in front of the text, so its frame takes up room too: 58 characters for
  // the comment "abc", none for an empty comment.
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

/**
 * A passage counts as a duplicate if message, block and text are equal, even if the comments
 * differ. Only visible pills are compared, so a passage can be quoted again while an earlier copy
 * is being sent.
 */
export function withSelectedText(held: HeldPills, pill: SelectedTextPill): Change {
  const isHeld = held.pills.some(
    (other) =>
      other.kind === 'selected_text' &&
      other.sourceMessageId === pill.sourceMessageId &&
      other.sourceBlockId === pill.sourceBlockId &&
      other.text === pill.text,
  );
  const all = allOf(held);
  if (isHeld || all.length >= MAX_CONTEXT_PILLS) return null;
  const added = fitted(pill, cutComment(pill.comment), all);
  return added && [...held.pills, added];
}

/**
 * Fits the text that is held now, not the original passage: text that was cut for a long comment
 * doesn't come back with a shorter one, and `truncated` stays true.
 */
export function withSelectedTextComment(held: HeldPills, id: string, comment: string): Change {
  const pill = held.pills.find((other) => other.id === id);
  if (pill?.kind !== 'selected_text') return null;
  // The pill itself is left out, otherwise its old size would reduce its own room.
  const others = allOf(held).filter((other) => other !== pill);
  const changed = fitted(pill, cutComment(comment), others);
  return changed && held.pills.map((other) => (other === pill ? changed : other));
}

/** Never cut: it fits, or it is refused. */
export function withAnnotation(held: HeldPills, pill: BrowserAnnotationPill): Change {
  const all = allOf(held);
  // Includes reserved annotations, so a mark that is being sent can't be added a second time.
  const marks = all.filter(isAnnotation);
  const isHeld = marks.some(
    ({ annotationId, target }) =>
      annotationId === pill.annotationId || target.id === pill.target.id,
  );
  const isFull = all.length >= MAX_CONTEXT_PILLS || marks.length >= MAX_ANNOTATIONS;
  return isHeld || isFull || !hasRoom([...all, pill]) ? null : [...held.pills, pill];
}

export function withAnnotationComment(
  held: HeldPills,
  annotationId: string,
  comment: string,
): Change {
  const pills = held.pills.map((pill) =>
    isAnnotation(pill) && pill.annotationId === annotationId
      ? { ...pill, comment: truncateText(comment, MAX_COMMENT_CHARS) }
      : pill,
  );
  return hasRoom(allOf({ ...held, pills })) ? pills : null;
}

export function withChangedAnnotation(
  held: HeldPills,
  id: string,
  changes: Partial<BrowserAnnotationPill>,
): Change {
  // An unknown id is refused here, whereas `withAnnotationComment` then returns an equal list.
  if (!held.pills.some((pill) => isAnnotation(pill) && pill.id === id)) return null;
  const pills = held.pills.map((pill) =>
    isAnnotation(pill) && pill.id === id ? { ...pill, ...changes } : pill,
  );
  return hasRoom(allOf({ ...held, pills })) ? pills : null;
}

const hasRoom = (all: ContextPill[]): boolean =>
  measureContextPills(all) <= CONTEXT_PILLS_MAX_TOTAL_CHARS &&
  all.every((pill) => !isAnnotation(pill) || measureContextPills([pill]) <= CONTEXT_PILL_MAX_CHARS);
