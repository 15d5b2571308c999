/*
 * Renders a chip for each browser annotation, numbered by its position in the list. It passes the
 * shared options on unchanged, but works out the upload state for each chip.
 */
import type { BrowserAnnotationPill } from '../conversation/pills/context-pill';
import { BrowserAnnotationChip, type BrowserAnnotationChipProps } from './browser-annotation-chip';

export interface BrowserAnnotationListProps
  extends Pick<BrowserAnnotationChipProps, 'attachments' | 'readOnly' | 'uploading' | 'onRemove'> {
  annotations: readonly BrowserAnnotationPill[];
}

export function BrowserAnnotationList({
  annotations,
  attachments = [],
  uploading = false,
  ...chip
}: BrowserAnnotationListProps) {
  // Narrows the list-wide flag to one annotation: its own attachment must also have the status
  // `uploading`. Otherwise one slow screenshot would put a spinner on each chip.
  const isUploading = ({ attachmentLocalId }: BrowserAnnotationPill) =>
    uploading &&
    attachments.some(
      ({ _localId, status }) => _localId === attachmentLocalId && status === 'uploading',
    );
  return annotations.map((annotation, index) => (
    <BrowserAnnotationChip
      key={annotation.id}
      {...chip}
      annotation={annotation}
      attachments={attachments}
      uploading={isUploading(annotation)}
      index={index}
    />
  ));
}
