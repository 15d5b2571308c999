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
  /** The context items of prompts that are being sent, with one list for each prompt. */
  reserved: ContextPill[][];
}

type ChangedPills = ContextPill[] | null;

export const NO_PILLS: ComposerPills = { pills: [], reserved: [] };

const listAll = ({ pills, reserved }: ComposerPills): ContextPill[] => [
  ...pills,
  ...reserved.flat(),
];

/**
 * Removes the screenshots that could not be restored after a restart from the context items. `restoredFileIds` contains
 * the local IDs and the attachment IDs of the files that could be restored.
 */
export const removeMissingScreenshots = (
  contextItems: readonly ContextPill[],
  restoredFileIds: readonly (string | undefined)[],
): ContextPill[] =>
  contextItems.map((pill) => {
    if (!isAnnotation(pill)) return pill;
    const { attachmentLocalId, screenshotAttachmentId, ...mark } = pill;
    const ids = [attachmentLocalId, screenshotAttachmentId];
    if (ids.some((id) => id !== undefined && restoredFileIds.includes(id))) return pill;
    return { ...mark, warning: mark.warning ?? 'upload_failed' };
  });

export const shortenComment = (comment: string): string =>
  truncateText(comment.trim(), MAX_COMMENT_CHARS);

/** Returns a quoted passage with a new comment. Shortens the passage if the prompt has no room for both. */
function fitSelectedText(
  pill: SelectedTextPill,
  comment: string,
  otherPills: readonly ContextPill[],
): SelectedTextPill | null {
  const commentSize = frameSelectedTextComment(comment, '').length;
  const usedSize = measureContextPills(otherPills);
  const { text, truncated } = fitContextPillText(pill.text, usedSize, commentSize);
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
 * Adds a quoted passage to the composer's context items, and shortens the passage if it is too long. Returns null if
 * the passage was already added, or if the composer can't hold any more context items.
 */
export function addSelectedText(
  composerPills: ComposerPills,
  pill: SelectedTextPill,
): ChangedPills {
  const isDuplicate = composerPills.pills.some(
    (other) =>
      other.kind === 'selected_text' &&
      other.sourceMessageId === pill.sourceMessageId &&
      other.sourceBlockId === pill.sourceBlockId &&
      other.text === pill.text,
  );
  const allPills = listAll(composerPills);
  if (isDuplicate || allPills.length >= MAX_CONTEXT_PILLS) return null;
  const added = fitSelectedText(pill, shortenComment(pill.comment), allPills);
  return added && [...composerPills.pills, added];
}

export function updateCommentOnSelectedText(
  composerPills: ComposerPills,
  pillId: string,
  comment: string,
): ChangedPills {
  const pill = composerPills.pills.find((other) => other.id === pillId);
  if (pill?.kind !== 'selected_text') return null;
  const others = listAll(composerPills).filter((other) => other !== pill);
  const changed = fitSelectedText(pill, shortenComment(comment), others);
  return changed && composerPills.pills.map((other) => (other === pill ? changed : other));
}

/** Adds an annotation, or returns null if it doesn't fit. Unlike quoted text, an annotation is never shortened. */
export function addAnnotation(
  composerPills: ComposerPills,
  pill: BrowserAnnotationPill,
): ChangedPills {
  const allPills = listAll(composerPills);
  const annotations = allPills.filter(isAnnotation);
  const isDuplicate = annotations.some(
    ({ annotationId, target }) =>
      annotationId === pill.annotationId || target.id === pill.target.id,
  );
  const isFull = allPills.length >= MAX_CONTEXT_PILLS || annotations.length >= MAX_ANNOTATIONS;
  if (isDuplicate || isFull || !isWithinLimits([...allPills, pill])) return null;
  return [...composerPills.pills, pill];
}

export function changeAnnotationComment(
  composerPills: ComposerPills,
  annotationId: string,
  comment: string,
): ChangedPills {
  const pills = composerPills.pills.map((pill) =>
    isAnnotation(pill) && pill.annotationId === annotationId
      ? { ...pill, comment: truncateText(comment, MAX_COMMENT_CHARS) }
      : pill,
  );
  return isWithinLimits(listAll({ ...composerPills, pills })) ? pills : null;
}

export function changeAnnotation(
  composerPills: ComposerPills,
  pillId: string,
  changes: Partial<BrowserAnnotationPill>,
): ChangedPills {
  if (!composerPills.pills.some((pill) => isAnnotation(pill) && pill.id === pillId)) return null;
  const pills = composerPills.pills.map((pill) =>
    isAnnotation(pill) && pill.id === pillId ? { ...pill, ...changes } : pill,
  );
  return isWithinLimits(listAll({ ...composerPills, pills })) ? pills : null;
}

const isWithinLimits = (all: ContextPill[]): boolean =>
  measureContextPills(all) <= CONTEXT_PILLS_MAX_TOTAL_CHARS &&
  all.every((pill) => !isAnnotation(pill) || measureContextPills([pill]) <= CONTEXT_PILL_MAX_CHARS);
