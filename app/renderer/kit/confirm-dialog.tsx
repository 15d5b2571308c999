/*
 * Asks the user to confirm or cancel something in a small modal. The dialog keeps no state about
 * being open: the caller passes `open` and has to change it in response to the callbacks. The
 * title's first line becomes the heading, and the text below it comes from the description or the
 * title's other lines. Escape, the close button and the cancel button all lead to `onCancel`.
 */
import { X } from 'lucide-react';
import { useId } from 'react';
import { AppModal } from './app-modal';
import { Button } from './button';
import { Icon, iconSizes } from './icon';

export type ConfirmDialogProps = {
  open: boolean;
  /**
   * The heading. If it has several lines and there is no description, the lines after the first are shown as the
   * description.
   */
  title: string;
  /**
   * An empty string counts as a description too, and so hides the title's further lines.
   */
  description?: string;
  confirmLabel?: string;
  cancelLabel?: string;
  /**
   * Affects only the look of the confirm button.
   */
  intent?: 'danger' | 'primary';
  /**
   * Blocks every way to `onCancel` except the secondary button.
   */
  cancelDisabled?: boolean;
  confirmDisabled?: boolean;
  secondaryActionLabel?: string;
  /**
   * If this is missing, the secondary button calls `onCancel`.
   */
  onSecondaryAction?: () => void;
  onCancel: () => void;
  onConfirm: () => void;
};

/** Splits a question into its first line and the rest. */
export function splitAtFirstLineBreak(message: string): { heading: string; rest: string } {
  const lines = message
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  // For 'Merge?\n\n Now. ', the heading is 'Merge?' and the rest 'Now.'. A blank message leaves no
  // lines and becomes the heading as it is.
  return { heading: lines[0] ?? message, rest: lines.slice(1).join('\n') };
}

/**
 * The defaults suit a deletion, so other questions need their own `confirmLabel` and `intent`.
 */
export function ConfirmDialog({
  open,
  title,
  description,
  confirmLabel = 'Delete',
  cancelLabel = 'Cancel',
  intent = 'danger',
  cancelDisabled = false,
  confirmDisabled = false,
  secondaryActionLabel,
  onSecondaryAction,
  onCancel,
  onConfirm,
}: ConfirmDialogProps) {
  // Generated IDs keep the labels of several dialogs in one document apart.
  const headingId = useId();
  const descriptionId = useId();
  const { heading, rest } = splitAtFirstLineBreak(title);
  // With `||` instead of `??`, a caller couldn't suppress the rest by passing an empty
  // description.
  const text = description ?? rest;

  return (
    <AppModal
      open={open}
      size="sm"
      className="app-modal--confirm"
      labelledBy={headingId}
      describedBy={text ? descriptionId : undefined}
      onClose={cancelDisabled ? undefined : onCancel}
    >
      <div className="confirm-dialog__body">
        <h2 id={headingId} className="confirm-dialog__heading">
          {heading}
        </h2>
        {text && (
          <p id={descriptionId} className="confirm-dialog__description">
            {text}
          </p>
        )}
        <Button
          variant="ghost"
          size="icon-sm"
          aria-label="Close"
          className="modal-close"
          disabled={cancelDisabled}
          onClick={onCancel}
        >
          <Icon icon={X} size={iconSizes.sm} />
        </Button>
      </div>
      <div className="confirm-dialog__footer">
        {secondaryActionLabel && (
          <Button variant="link" onClick={onSecondaryAction ?? onCancel}>
            {secondaryActionLabel}
          </Button>
        )}
        <div className="confirm-dialog__answers">
          <Button variant="outline" disabled={cancelDisabled} onClick={onCancel}>
            {cancelLabel}
          </Button>
          <Button
            variant={intent === 'danger' ? 'danger' : 'default'}
            disabled={confirmDisabled}
            onClick={onConfirm}
          >
            {confirmLabel}
          </Button>
        </div>
      </div>
    </AppModal>
  );
}
