/*
 * Renders a text field for an optional comment, with a button beside it that finishes the comment.
 * No state is held here: the parent owns the text, the error flag and the field's ref, and edits
 * go back to it through callbacks.
 */
import { Check } from 'lucide-react';
import type { KeyboardEvent, RefObject } from 'react';
import { cutText } from '../../conversation/pills/cut-text';
import { MAX_COMMENT_CHARS } from '../../conversation/pills/selected-text-comment';
import { Button, Icon, Textarea } from '../../kit';

export interface SelectionCommentEditorProps {
  textareaRef: RefObject<HTMLTextAreaElement | null>;
  comment: string;
  setComment(comment: string): void;
  invalid: boolean;
  onClearError(): void;
  onFinish(): void;
}

export function SelectionCommentEditor({
  textareaRef,
  comment,
  setComment,
  invalid,
  onClearError,
  onFinish,
}: SelectionCommentEditorProps) {
  const onKeyDown = (event: KeyboardEvent) => {
    // Plain Enter still adds a line break. Only Cmd or Ctrl with Enter finishes, the same as the
    // button.
    if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey)) return;
    event.preventDefault();
    onFinish();
  };
  return (
    <>
      <Textarea
        ref={textareaRef}
        rows={1}
        className="u-selection-bubble__input"
        placeholder="Add an optional comment…"
        aria-label="Annotation comment"
        aria-invalid={invalid}
        value={comment}
        onChange={(event) => {
          // Cutting here shortens an overlong paste instead of refusing it.
          setComment(cutText(event.target.value, MAX_COMMENT_CHARS));
          onClearError();
        }}
        onKeyDown={onKeyDown}
      />
      <Button
        size="icon-xs"
        title="Finish comment"
        aria-label="Finish annotation comment"
        onClick={onFinish}
      >
        <Icon icon={Check} size={14} />
      </Button>
    </>
  );
}
