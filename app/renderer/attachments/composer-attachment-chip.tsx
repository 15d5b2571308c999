/*
 * Renders an attached file as a chip with an icon or thumbnail, its name, a short detail and
 * optional edit and remove buttons. The chip derives the kind of file from name and MIME type and,
 * for images, gets an address from `useImageUrl`. Together with the status, this decides what a
 * click on the main part does: open the preview dialog, call `onOpen`, or nothing. Hidden text
 * tells screen readers about the state, and a failed chip is wrapped in a tooltip with the reason.
 */
import { CircleAlert, LoaderCircle, Pencil, TriangleAlert, X } from 'lucide-react';
import { useId, useState } from 'react';
import {
  AppModal,
  classNames,
  Icon,
  IconButton,
  type IconGlyph,
  OverflowTooltip,
  ShortcutTooltip,
} from '../kit';
import { formatFileSize } from '../kit/file-size';
import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';
import { attachmentFileKind } from './attachment-file-kind';
import { useImageUrl } from './use-image-url';
import './chips.css';
import './composer-attachment-chip.css';

export interface ComposerAttachmentChipProps {
  filename: string;
  mimeType?: string;
  /** The file's content, if it is still in this window's memory. */
  file?: File;
  attachment?: AttachmentRecord;
  status?: 'ready' | 'loading' | 'error' | 'unavailable';
  /**
   * Ignored unless the status is `ready` or omitted. Any text except "Failed" then turns the chip
   * into a warning.
   */
  statusLabel?: string;
  /**
   * Read out by screen readers, and the tooltip's reason for a failed chip that has no
   * `failureReason`.
   */
  statusText?: string;
  failureReason?: string | null;
  /** The tooltip for a truncated name. By default, this is the full name. */
  title?: string;
  /**
   * Handed back to `onRemove`. Without a key, there is no remove button.
   */
  removeKey?: string;
  onRemove?(removeKey: string): void;
  onEdit?(): void;
  /**
   * Called on a click only if there is no image to preview and the chip is neither loading nor
   * failed.
   */
  onOpen?(attachment: AttachmentRecord): void;
  loadContent?(attachment: AttachmentRecord): Promise<Uint8Array>;
}

/**
 * The fixed labels for failures win over the caller's label. A loading chip gets no label, so that
 * it isn't styled as a warning.
 */
function getStatusLabel({ status, statusLabel }: ComposerAttachmentChipProps): string | undefined {
  if (status === 'unavailable') return 'Unavailable';
  if (status === 'error') return 'Failed';
  return status === 'loading' ? undefined : statusLabel;
}

/** Describes the state of an attached file to screen readers. */
function Status({
  filename,
  isLoading,
  label,
  text,
}: {
  filename: string;
  isLoading: boolean;
  label?: string;
  text?: string;
}) {
  if (isLoading) {
    return (
      <span role="status" className="visually-hidden" aria-label={`Loading ${filename}`}>
        Loading
      </span>
    );
  }
  // For example, "Failed" and "Too large" become "Failed: Too large"; with only one of them, that
  // one is used alone.
  const statusDescription = label && text ? `${label}: ${text}` : (label ?? text);
  if (!statusDescription) return null;
  // Only a labelled state is a live region. Text without a label can be read but isn't announced
  // as a status.
  return (
    <span role={label ? 'status' : undefined} className="visually-hidden">
      {statusDescription}
    </span>
  );
}

function Preview({
  filename,
  address,
  isOpen,
  onClose,
}: {
  filename: string;
  address: string;
  isOpen: boolean;
  onClose(): void;
}) {
  // Several chips can be on the page at once, so the heading that names the dialog needs a unique
  // ID.
  const headingId = useId();
  return (
    <AppModal
      open={isOpen}
      size="lg"
      className="attachment-preview"
      labelledBy={headingId}
      onClose={onClose}
      closeOnOverlayClick
    >
      <header className="attachment-preview__header">
        <h2 id={headingId}>{filename}</h2>
        <IconButton icon={X} size={16} title="Close attachment preview" onClick={onClose} />
      </header>
      <img className="attachment-preview__image" src={address} alt={filename} />
    </AppModal>
  );
}

/** Shows a file that is attached to a prompt, in the composer or in the transcript. */
export function ComposerAttachmentChip(props: ComposerAttachmentChipProps) {
  const { filename, file, attachment, status = 'ready', statusText, title } = props;
  const { removeKey, onRemove, onEdit, onOpen, loadContent } = props;
  // Uses `||` because a `File` has an empty type if the browser doesn't recognize it; the next
  // source is then tried.
  const mimeType = file?.type || props.mimeType || attachment?.mime_type || '';
  const { icon: kindIcon, variant } = attachmentFileKind(filename, mimeType);
  const label = getStatusLabel(props);
  // A caller can also mark a chip as failed with the label "Failed" while the status is still
  // `ready`.
  const isFailed = status === 'error' || status === 'unavailable' || label === 'Failed';
  const isWarning = !isFailed && Boolean(label);

  const isImage = variant === 'image';
  // Hooks must run on every render, so other kinds of files pass null instead of skipping the
  // call.
  const image = useImageUrl(isImage ? { file, attachment, mimeType, loadContent } : null);
  // The URL of an image that the browser could not display.
  const [brokenAddress, setBrokenAddress] = useState<string | null>(null);
  const [isPreviewOpen, setPreviewOpen] = useState(false);
  // Compares addresses rather than keeping a flag, so that a new address is tried even after an
  // earlier one was broken.
  const preview = image.address === brokenAddress ? null : image.address;
  const isLoading = status === 'loading' || image.isLoading;

  // Stays undefined if there is nothing to open, in which case the main part is rendered as plain
  // text instead of a button.
  const open =
    attachment && onOpen && !isLoading && !isFailed ? () => onOpen(attachment) : undefined;
  // A preview needs neither `attachment` nor `onOpen`, so an image from a local file can be
  // enlarged too.
  const activate = preview ? () => setPreviewOpen(true) : open;
  const canRemove = Boolean(onRemove && removeKey);

  const icon = (glyph: IconGlyph, className?: string) => (
    <Icon icon={glyph} size={14} className={className} />
  );
  // The order matters: a failure or warning hides the thumbnail, and the spinner hides the kind
  // icon. If the thumbnail can't be displayed, `onError` records its address; the next render then
  // shows the kind icon, and a click falls back to `onOpen`.
  const mark = () => {
    if (isFailed) return icon(CircleAlert, 'composer-attachment-chip__mark');
    if (isWarning) return icon(TriangleAlert, 'composer-attachment-chip__mark');
    if (isLoading) return icon(LoaderCircle, 'is-spinning');
    if (!preview) return icon(kindIcon);
    return (
      <img
        className="composer-attachment-chip__thumb"
        src={preview}
        alt=""
        onError={() => setBrokenAddress(preview)}
      />
    );
  };
  const size = file?.size ?? attachment?.size;
  // A label takes the place of the size. Images show no size, and a size of 0 is still formatted
  // because only undefined counts as unknown.
  const detail =
    label ?? (isLoading || isImage || size === undefined ? null : formatFileSize(size));
  // A failed name has no tooltip of its own, because the one around the whole chip already
  // contains the name.
  const content = (
    <>
      {mark()}
      {isFailed ? (
        <span className="u-prompt__chip-name">{filename}</span>
      ) : (
        <OverflowTooltip label={title ?? filename} className="u-prompt__chip-name" side="top">
          {filename}
        </OverflowTooltip>
      )}
    </>
  );
  // A failed chip without any button becomes focusable, so that the keyboard can reach its
  // tooltip. The visible label is hidden from screen readers because `Status` already reads it.
  const chip = (
    <span
      className={classNames(
        'u-prompt__chip',
        `u-prompt__chip--${variant}`,
        'composer-attachment-chip',
        activate && 'composer-attachment-chip--interactive',
        canRemove && 'composer-attachment-chip--removable',
        onEdit && 'composer-attachment-chip--editable',
        isFailed && 'u-prompt__chip--error composer-attachment-chip--error',
        isWarning && 'u-prompt__chip--warning composer-attachment-chip--warning',
      )}
      tabIndex={isFailed && !activate && !canRemove && !onEdit ? 0 : undefined}
    >
      {activate ? (
        <button
          type="button"
          className="u-prompt__chip-main"
          aria-label={`Preview ${filename}`}
          onClick={activate}
        >
          {content}
        </button>
      ) : (
        <span className="u-prompt__chip-main">{content}</span>
      )}
      {detail && <small aria-hidden={label ? true : undefined}>{detail}</small>}
      {onEdit && (
        <button
          type="button"
          className="u-prompt__chip-action"
          aria-label={`Edit ${filename}`}
          onClick={onEdit}
        >
          <Icon icon={Pencil} size={12} />
        </button>
      )}
      {onRemove && removeKey && (
        <button
          type="button"
          className="u-prompt__chip-action"
          title="Remove"
          aria-label={`Remove ${filename}`}
          onClick={() => onRemove(removeKey)}
        >
          <Icon icon={X} size={12} />
        </button>
      )}
      <Status filename={filename} isLoading={isLoading} label={label} text={statusText} />
    </span>
  );
  // Empty strings are skipped as well, so the tooltip always gives some reason.
  const reason = props.failureReason || statusText || 'Attachment failed.';
  return (
    <>
      {isFailed ? (
        <ShortcutTooltip label={`${filename}: ${reason}`} side="top">
          {chip}
        </ShortcutTooltip>
      ) : (
        chip
      )}
      {preview && (
        <Preview
          filename={filename}
          address={preview}
          isOpen={isPreviewOpen}
          onClose={() => setPreviewOpen(false)}
        />
      )}
    </>
  );
}
