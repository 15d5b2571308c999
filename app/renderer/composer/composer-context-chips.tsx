/*
 * Splits the context items by kind into two lists, quoted passages and annotations, which share
 * the read-only state and the remove callback. Comments can be updated just for quotes. The
 * annotation list also gets the attachments, and counts as uploading while at least one of them
 * is, whether or not it belongs to an annotation.
 */
import type { ComposerAttachment } from '../attachments/composer-attachment';
import type { ContextPill, SelectedTextPill } from '../conversation/pills/context-pill';
import { isAnnotation } from '../conversation/pills/context-pill';
import { BrowserAnnotationList } from '../quotes/browser-annotation-list';
import { SelectedTextAnnotations } from '../quotes/selected-text-annotations';

/**
 * A type guard, so that `filter` returns `SelectedTextPill[]` without a cast.
 */
const isQuote = (pill: ContextPill): pill is SelectedTextPill => pill.kind === 'selected_text';
/** The quoted passages and page annotations of the next prompt. */
export function ComposerContextChips({
  pills,
  attachments,
  readOnly,
  onRemove,
  onUpdateComment,
}: {
  pills: readonly ContextPill[];
  attachments: readonly ComposerAttachment[];
  readOnly: boolean;
  onRemove?(id: string): void;
  onUpdateComment?(id: string, comment: string): boolean;
}) {
  return (
    <>
      <SelectedTextAnnotations
        annotations={pills.filter(isQuote)}
        readOnly={readOnly}
        onRemove={onRemove}
        onUpdateComment={onUpdateComment}
      />
      <BrowserAnnotationList
        annotations={pills.filter(isAnnotation)}
        attachments={attachments}
        uploading={attachments.some(({ status }) => status === 'uploading')}
        readOnly={readOnly}
        onRemove={onRemove}
      />
    </>
  );
}
