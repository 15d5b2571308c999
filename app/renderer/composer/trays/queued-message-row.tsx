/*
 * Renders one queued message with its author, quotes, image preview, text and the buttons to steer
 * or remove it. The context pills are split by kind: selected texts go to the quote button, while
 * browser annotations block steering. The attachment summary is the fallback text, provides the
 * thumbnail and, if it isn't empty, marks the message as having attachments. The row keeps no
 * state of its own; both buttons hand the item to the parent's callbacks.
 */
import { CornerDownRight, X } from 'lucide-react';
import type { AttachmentSource } from '../../attachments/composer-attachment';
import type { QueuedMessageView, ResolvedAuthor } from '../../conversation/thread/chat-thread';
import { PersonAvatar } from '../../identity/person-avatar';
import { Button, Icon, IconButton, OverflowTooltip, ShortcutTooltip } from '../../kit';
import { preventSecondPressOnOtherElements } from '../../kit/ignore-second-press';
import { queuedAttachmentSummary } from './queued-attachment-summary';
import { QueuedAttachmentThumbnail } from './queued-attachment-thumbnail';
import { QueuedQuoteButton } from './queued-quote-button';

interface QueuedMessageState {
  status: QueuedMessageView['status'];
  hasAttachments: boolean;
  hasAnnotations: boolean;
  isAgentReadyForMessage: boolean;
}

/**
 * Returns the steer button's title, which is also its accessible name and the reason given when it
 * is disabled. The order of the checks sets the precedence: status, attachments, annotations, then
 * the agent's readiness. A message that is being steered gets the steering text even if it has
 * attachments.
 */
export function getSteerButtonTooltip({
  status,
  hasAttachments,
  hasAnnotations,
  isAgentReadyForMessage,
}: QueuedMessageState) {
  if (status === 'submitting') return 'Steer this message as soon as it is accepted';
  if (status === 'steering') return 'Submitting this queued message as a steer';
  if (hasAttachments) {
    return 'Queued messages with attachments cannot be steered yet; keep this for the next turn';
  }
  if (hasAnnotations) {
    return 'Queued messages with browser annotations cannot be steered; keep this for the next turn';
  }
  // Readiness changes only this text. It doesn't disable the button.
  return isAgentReadyForMessage
    ? 'Steer this queued message now'
    : 'Steer this message at the next available step';
}

/**
 * Used both as the remove button's title and as the reason why it is disabled. The Record type
 * requires a text for each status, so a new status without one fails type checking.
 */
const removeTitles: Record<QueuedMessageView['status'], string> = {
  submitting: 'Waiting for the scheduler to accept this message',
  steering: 'This queued message is being steered',
  queued: 'Remove from queue',
};

export interface QueuedMessageRowProps {
  item: QueuedMessageView;
  /** The author of the message. Only set in shared chats. */
  author: Pick<ResolvedAuthor, 'label' | 'seed'> | null;
  /**
   * Without this, attachments are judged by their names alone and no thumbnail appears.
   */
  attachmentPreview?: Pick<AttachmentSource, 'resolveAttachment' | 'loadAttachmentContent'>;
  isSteerReady: boolean;
  /**
   * If null, the tooltip speaks of the next available step, even if isSteerReady is true.
   */
  activeSteerTargetId: string | null;
  onSteer(item: QueuedMessageView): void;
  onDelete?(item: QueuedMessageView): void;
}

/** A prompt that is waiting in the queue. */
export function QueuedMessageRow({
  item,
  author,
  attachmentPreview,
  isSteerReady,
  activeSteerTargetId,
  onSteer,
  onDelete,
}: QueuedMessageRowProps) {
  const { status, contextPills } = item;
  const annotations = contextPills.filter((pill) => pill.kind === 'browser_annotation');
  // Screenshots that belong to annotations are left out of the summary. With photo.png and one
  // such screenshot, it says "1 image attached". With the screenshot alone it is empty, so the
  // tooltip names the annotations, not attachments, as the obstacle.
  const screenshots = annotations.map(({ screenshotAttachmentId }) => screenshotAttachmentId);
  const { summary, firstImage } = queuedAttachmentSummary(
    item.attachmentFilenames.filter((name) => !screenshots.includes(name)),
    attachmentPreview?.resolveAttachment,
  );
  const text = item.content.trim() || summary;
  const title = getSteerButtonTooltip({
    status,
    hasAttachments: summary !== '',
    hasAnnotations: annotations.length > 0,
    isAgentReadyForMessage: isSteerReady && activeSteerTargetId !== null,
  });
  return (
    <li
      className="u-queued-message__row"
      data-testid="queued-message-row"
      data-input-id={item.inputId}
    >
      {author && (
        <ShortcutTooltip side="top" label={author.label}>
          <span role="img" aria-label={author.label}>
            <PersonAvatar size="sm" name={author.label} seed={author.seed} />
          </span>
        </ShortcutTooltip>
      )}
      <QueuedQuoteButton quotes={contextPills.filter((pill) => pill.kind === 'selected_text')} />
      {attachmentPreview && firstImage && (
        <QueuedAttachmentThumbnail
          attachment={firstImage}
          loadContent={attachmentPreview.loadAttachmentContent}
        />
      )}
      <OverflowTooltip className="u-queued-message__text" label={text} side="top">
        {text}
      </OverflowTooltip>
      {item.queueLabel && <small className="u-queued-message__label">{item.queueLabel}</small>}
      <Button
        variant="ghost"
        size="xs"
        title={title}
        aria-label={title}
        disabled={status === 'steering' || summary !== '' || annotations.length > 0}
        disabledReason={title}
        onClick={() => onSteer(item)}
      >
        <Icon icon={CornerDownRight} size={14} />
        {status === 'steering' ? 'Steering' : 'Steer'}
      </Button>
      {onDelete && (
        <IconButton
          icon={X}
          title={removeTitles[status]}
          disabled={status !== 'queued'}
          disabledReason={removeTitles[status]}
          onClick={(event) => {
            // When a message is removed, the next one moves up. The second click of a double click must not remove it,
            // too.
            if (event.detail) preventSecondPressOnOtherElements(event.currentTarget, event);
            // Called after the guard is set, while the button is still in place. A click made with
            // the keyboard has a detail of 0 and gets no guard.
            onDelete(item);
          }}
        />
      )}
    </li>
  );
}
