/*
 * Renders one annotated part of a web page as a numbered chip that opens a popover with its
 * screenshot, page title and comment. The annotation holds only a reference to its screenshot, so
 * the chip looks up the file among the composer's attachments and hands it to the preview
 * component. The open state of the popover lives in the chip, while removal is left to the caller.
 */
import { LoaderCircle, SquareMousePointer, TriangleAlert, X } from 'lucide-react';
import { useState } from 'react';
import type { ComposerAttachment } from '../attachments/composer-attachment';
import { useObjectUrl } from '../attachments/use-image-url';
import { annotationTargetLabel } from '../conversation/pills/annotation-target-label';
import type { BrowserAnnotationPill } from '../conversation/pills/context-pill';
import { classNames, Icon, Popover, PopoverAnchor, PopoverContent, PopoverTrigger } from '../kit';
import '../attachments/chips.css';
import './annotations.css';

export interface BrowserAnnotationChipProps {
  annotation: BrowserAnnotationPill;
  /** The attachments of the composer, which include the annotation's screenshot. */
  attachments?: readonly ComposerAttachment[];
  /**
   * Hides the remove button even if `onRemove` is given.
   */
  readOnly?: boolean;
  /**
   * Concerns this annotation's screenshot. While true, the spinner takes the place of the warning
   * icon.
   */
  uploading?: boolean;
  /**
   * Receives the `id` of the pill, not its `annotationId`.
   */
  onRemove?(id: string): void;
  /**
   * Counts from zero. The chip shows it plus one, so index 0 appears as 1.
   */
  index: number;
}

/**
 * Renders nothing if there is no file or the file isn't an image. The hook is still called in that
 * case, with null, because React needs the same hooks in each render.
 */
export function AnnotationScreenshotPreview({ file, label }: { file?: File; label: string }) {
  const address = useObjectUrl(file?.type.startsWith('image/') ? file : null);
  if (!address) return null;
  return (
    <img
      className="browser-annotation-group__screenshot"
      src={address}
      alt={`Preview of ${label}`}
    />
  );
}

/** Shows an element or a region of a web page that the user has annotated. */
export function BrowserAnnotationChip({
  annotation,
  attachments = [],
  readOnly = false,
  uploading = false,
  onRemove,
  index,
}: BrowserAnnotationChipProps) {
  const [isOpen, setOpen] = useState(false);
  const { id, annotationId, attachmentLocalId, page, comment, warning } = annotation;
  const label = annotationTargetLabel(annotation.target);
  const number = index + 1;
  // Stays undefined if the annotation has no screenshot or the attachment is no longer in the
  // list. The popover then shows only the text.
  const picture = attachmentLocalId
    ? attachments.find(({ _localId }) => _localId === attachmentLocalId)
    : undefined;

  // A warning appears in two places: as an icon on the chip, which waits until the upload has
  // ended, and as a line in the popover, which doesn't wait. The remove button sits beside the
  // trigger button rather than inside it, because buttons can't be nested and removing shouldn't
  // open the popover.
  return (
    <span
      className={classNames(
        'browser-annotation-group',
        isOpen && 'is-open',
        readOnly && 'is-readonly',
      )}
      data-annotation-id={annotationId}
    >
      <Popover open={isOpen} onOpenChange={setOpen}>
        <PopoverAnchor asChild>
          <span className="u-prompt__chip u-prompt__chip--ready browser-annotation-group__chip">
            <PopoverTrigger asChild>
              <button type="button" className="u-prompt__chip-main">
                <Icon icon={SquareMousePointer} size={14} />
                <b>{number}</b>
                <span className="u-prompt__chip-name">{label}</span>
                {uploading && (
                  <Icon
                    icon={LoaderCircle}
                    size={14}
                    className="is-spinning"
                    role="img"
                    aria-label="Uploading"
                  />
                )}
                {!uploading && warning && (
                  <Icon
                    icon={TriangleAlert}
                    size={14}
                    className="browser-annotation-group__warning"
                    role="img"
                    aria-label="Screenshot unavailable"
                  />
                )}
              </button>
            </PopoverTrigger>
            {!readOnly && onRemove && (
              <button
                type="button"
                className="u-prompt__chip-action"
                title={`Remove ${label}`}
                aria-label={`Remove annotation ${number}`}
                onClick={() => onRemove(id)}
              >
                <Icon icon={X} size={12} />
              </button>
            )}
          </span>
        </PopoverAnchor>
        <PopoverContent
          side="top"
          align="start"
          role="group"
          aria-label={`Attached browser annotation ${number}`}
          className="browser-annotation"
        >
          <AnnotationScreenshotPreview file={picture?._file} label={label} />
          <h3>
            {page.title || page.url} · {label}
          </h3>
          <p>{comment || 'No note added'}</p>
          {warning && <small>Screenshot unavailable; context attached.</small>}
        </PopoverContent>
      </Popover>
    </span>
  );
}
