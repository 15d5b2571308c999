/*
 * Shows one prompt of the transcript with its pills, attachments and author, and swaps its text
 * for an editor while it is being changed. The handlers come from `useTranscriptActions`, the
 * state of the edit from `useSentPromptEditor`; `isEditing` combines the two and decides which of
 * the views is shown. A send goes through `editing.send`, whose callback adds the row's `turnId`
 * to the text.
 */
import { Pencil } from 'lucide-react';
import { type MouseEvent, useReducer, useRef } from 'react';
import type { UserTranscriptRow } from '../../conversation/rows/transcript-row';
import type { ResolvedAuthor } from '../../conversation/thread/chat-thread';
import { PersonAvatar } from '../../identity/person-avatar';
import { Button, classNames, Icon, ShortcutTooltip } from '../../kit';
import { SelectionBubble } from '../../quotes/selection-bubble';
import { CopyButton } from '../copy-button';
import { formatFullTimestamp, formatMessageTimestamp } from './message-timestamp';
import { PromptBody } from './prompt-body';
import { promptEdits } from './prompt-edits';
import { useTranscriptActions } from './transcript-actions';
import { useSentPromptEditor } from './use-prompt-edit';
import { UserMessageAttachments, UserMessagePills } from './user-message-attachments';
import { UserMessageEditor } from './user-message-editor';
import './user-message.css';

/**
 * The avatar can take the focus and has the role and name of an image, so that the label isn't
 * tied to a mouse.
 */
function Author({ author }: { author: ResolvedAuthor }) {
  return (
    <ShortcutTooltip label={author.label} side="top">
      <PersonAvatar
        name={author.label}
        seed={author.seed}
        size="sm"
        role="img"
        aria-hidden={false}
        aria-label={author.label}
        tabIndex={0}
      />
    </ShortcutTooltip>
  );
}

/**
 * `time` is in milliseconds and must be a valid date, or `toISOString` throws a RangeError. The
 * test `createdAt > 0` in `UserMessage` keeps 0 and NaN out.
 */
function SentAt({ time }: { time: number }) {
  return (
    <ShortcutTooltip label={formatFullTimestamp(time)} side="top">
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: keyboard users need the focus here to see the full date */}
      <time dateTime={new Date(time).toISOString()} tabIndex={0}>
        {formatMessageTimestamp(time)}
      </time>
    </ShortcutTooltip>
  );
}

/**
 * Keeps a double click on a control from opening the editor. `closest` also finds a control around
 * the target, such as the button around an icon, and `Element` covers SVG nodes, which aren't HTML
 * elements.
 */
const isControl = (target: EventTarget) =>
  target instanceof Element && target.closest('a, button, input, textarea') !== null;

export function UserMessage({ row }: { row: UserTranscriptRow }) {
  const { content, createdAt, messageId, turnId, attachmentFilenames, contextPills } = row;
  const { resolvePromptAuthor, ...actions } = useTranscriptActions();
  // Dropping the handler while the row waits has three effects: the edit button goes, a double
  // click does nothing, and an editor that is already open gives way to the text.
  const onResubmitMessage = row.isWaiting ? undefined : actions.onResubmitMessage;
  const group = useRef<HTMLDivElement>(null);
  const editing = useSentPromptEditor(promptEdits.placeOf(turnId, actions.conversationId));
  // Null alone means that there is no edit. With an empty string the user has deleted everything,
  // and the editor must stay open.
  const isEditing = editing.text !== null && onResubmitMessage !== undefined;
  const author = resolvePromptAuthor?.(row.authorId);
  const edit = onResubmitMessage && (() => editing.open(content));
  // The count itself is unused: raising it renders the component again, so that the shown time is
  // formatted anew when the pointer or the focus comes in.
  const [, updateAge] = useReducer((times: number) => times + 1, 0);
  const state = classNames(author && 'is-attributed', isEditing && 'is-editing');

  // While the editor is open there is no double-click handler, so `editing.open(content)` can't be
  // called over a half-written text. `PromptBody` has its content as key, which mounts a new one
  // when the text changes.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only updates the time that is shown on hover
    <div
      ref={group}
      className={classNames(
        'chat-user-message-group',
        author && 'chat-user-message-group--attributed',
        state,
      )}
      onPointerEnter={updateAge}
      onFocus={updateAge}
    >
      <UserMessagePills pills={contextPills ?? []} />
      <UserMessageAttachments references={attachmentFilenames ?? []} pills={contextPills ?? []} />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: keyboard users can edit with the button below */}
      <div
        className={classNames(
          'chat-user-message',
          isEditing && 'chat-user-message--editing',
          state,
        )}
        onDoubleClick={
          isEditing ? undefined : (event: MouseEvent) => !isControl(event.target) && edit?.()
        }
      >
        {author && <Author author={author} />}
        {isEditing ? (
          <UserMessageEditor
            text={editing.text ?? ''}
            isSending={editing.isSending}
            takesFocus={editing.takesFocus}
            onChange={editing.change}
            onSend={() => editing.send((text) => onResubmitMessage(text, turnId))}
            onClose={editing.close}
          />
        ) : (
          <PromptBody key={content} content={content} messageId={messageId} />
        )}
      </div>
      {!isEditing && (
        <div className="chat-message-meta">
          {createdAt > 0 && <SentAt time={createdAt} />}
          <CopyButton
            text={content}
            label="Copy prompt"
            copiedLabel="Copied"
            tooltipSide="top"
            className="chat-message-action"
          />
          {edit && (
            <ShortcutTooltip label="Edit prompt" side="top">
              <Button
                ref={editing.openButton}
                variant="ghost"
                size="icon-sm"
                className="chat-message-action"
                aria-label="Edit prompt"
                onClick={edit}
              >
                <Icon icon={Pencil} size={14} />
              </Button>
            </ShortcutTooltip>
          )}
        </div>
      )}
      {!isEditing && messageId && actions.onAddSelectedTextPill && (
        <SelectionBubble
          messageId={messageId}
          containerRef={group}
          onAddSelectedTextPill={actions.onAddSelectedTextPill}
          onUpdateSelectedTextComment={actions.onUpdateSelectedTextComment}
        />
      )}
    </div>
  );
}
