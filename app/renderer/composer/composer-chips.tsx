import { useMemo } from 'react';
import type { ComposerAttachment } from '../attachments/composer-attachment';
import { preventSecondPressOnOtherElements } from '../kit/ignore-second-press';
import { useFocusNeighborAfterRemoval } from '../kit/use-focus-after-removal';
import type { ChatInputProps } from './chat-input-props';
import { ComposerAttachmentItem } from './composer-attachment-item';
import { ComposerContextChips } from './composer-context-chips';
import type { ComposerStatus } from './composer-facts';

/** The attachments and context items of the next prompt. */
export function ComposerChips({
  status: { attachments, contextPills, isTextDisabled },
  onEdit,
  ...props
}: Pick<
  ChatInputProps,
  'onRemoveContextPill' | 'onUpdateSelectedTextComment' | 'onRemoveAttachment' | 'onOpenAttachment'
> & {
  status: ComposerStatus;
  onEdit(attachment: ComposerAttachment): void;
}) {
  const chips = useMemo(() => [attachments, contextPills], [attachments, contextPills]);
  const focusAfterRemoval = useFocusNeighborAfterRemoval(chips);
  const visiblePills = contextPills.filter(({ kind }) => kind !== 'assistant_response');
  if (attachments.length === 0 && visiblePills.length === 0) return null;
  // The screenshots of annotations. They aren't listed as attachments, because the annotations already show them.
  const annotationScreenshots = visiblePills.map((pill) =>
    pill.kind === 'browser_annotation' ? pill.attachmentLocalId : undefined,
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the handlers only keep the focus in place
    <div
      className="u-prompt__chips"
      {...focusAfterRemoval}
      // Keep the focus in the text field when the user clicks a button here. Otherwise, typing a space would press the
      // focused button.
      onMouseDown={(event) => {
        if ((event.target as Element).closest('button')) event.preventDefault();
      }}
      // Ignores the second click of a double click on “remove”, which would remove the next item.
      onClickCapture={(event) => {
        const button = (event.target as Element).closest('.u-prompt__chip-action');
        if (button && event.detail) preventSecondPressOnOtherElements(button, event);
      }}
    >
      {visiblePills.length > 0 && (
        <ComposerContextChips
          pills={visiblePills}
          attachments={attachments}
          readOnly={isTextDisabled}
          onRemove={props.onRemoveContextPill}
          onUpdateComment={props.onUpdateSelectedTextComment}
        />
      )}
      {attachments
        .filter(({ _localId }) => !annotationScreenshots.includes(_localId))
        .map((attachment) => (
          <ComposerAttachmentItem
            key={attachment._localId || attachment.filename}
            attachment={attachment}
            onRemove={isTextDisabled ? undefined : props.onRemoveAttachment}
            onEdit={isTextDisabled ? undefined : onEdit}
            onOpen={props.onOpenAttachment}
          />
        ))}
    </div>
  );
}
