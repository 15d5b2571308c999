import { useMemo } from 'react';
import type { ComposerAttachment } from '../attachments/composer-attachment';
import { keepSecondPress } from '../kit/keep-second-press';
import { useFocusAfterRemoval } from '../kit/use-focus-after-removal';
import type { ChatInputProps } from './chat-input-props';
import { ComposerAttachmentItem } from './composer-attachment-item';
import { ComposerContextChips } from './composer-context-chips';
import type { ComposerFacts } from './composer-facts';

/** All that the next prompt takes along besides its text. */
export function ComposerChips({
  facts: { attachments, contextPills, isTextDisabled },
  onEdit,
  ...props
}: Pick<
  ChatInputProps,
  'onRemoveContextPill' | 'onUpdateSelectedTextComment' | 'onRemoveAttachment' | 'onOpenAttachment'
> & {
  facts: ComposerFacts;
  onEdit(attachment: ComposerAttachment): void;
}) {
  const chips = useMemo(() => [attachments, contextPills], [attachments, contextPills]);
  const focusAfterRemoval = useFocusAfterRemoval(chips);
  const pills = contextPills.filter(({ kind }) => kind !== 'assistant_response');
  if (attachments.length === 0 && pills.length === 0) return null;
  // A mark shows its own picture.
  const shownByMarks = pills.map((pill) =>
    pill.kind === 'browser_annotation' ? pill.attachmentLocalId : undefined,
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps the focus in place
    <div
      className="u-prompt__chips"
      {...focusAfterRemoval}
      // Whoever clicks on a button here goes on writing: the space key would press it again, or the next one.
      onMouseDown={(event) => {
        if ((event.target as Element).closest('button')) event.preventDefault();
      }}
      // What is removed leaves its place to the next one.
      onClickCapture={(event) => {
        const button = (event.target as Element).closest('.u-prompt__chip-action');
        if (button && event.detail) keepSecondPress(button, event);
      }}
    >
      {pills.length > 0 && (
        <ComposerContextChips
          pills={pills}
          attachments={attachments}
          readOnly={isTextDisabled}
          onRemove={props.onRemoveContextPill}
          onUpdateComment={props.onUpdateSelectedTextComment}
        />
      )}
      {attachments
        .filter(({ _localId }) => !shownByMarks.includes(_localId))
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
