/*
 * Lets the user change a prompt and send it again without holding the text itself: text and
 * sending flag come from the parent, and typing goes back through `onChange`. The Send button,
 * Ctrl+Enter and Cmd+Enter meet in `submit`, which calls `onSend` and deals with its rejection.
 */
import { LoaderCircle } from 'lucide-react';
import { type FormEvent, type KeyboardEvent, useEffect, useRef } from 'react';
import { Button, Icon, Textarea } from '../../kit';
import { keepFieldFocusedOnDoubleClick } from '../../kit/ignore-second-press';

interface UserMessageEditorProps {
  text: string;
  isSending: boolean;
  /** Whether the user has just opened the editor. False if an earlier edit was restored. */
  takesFocus: boolean;
  onChange(text: string): void;
  /** Sends the edited prompt. Rejects if the prompt couldn't be sent. */
  onSend(): Promise<void>;
  onClose(): void;
}

export function UserMessageEditor({
  text,
  isSending,
  takesFocus,
  onChange,
  onSend,
  onClose,
}: UserMessageEditorProps) {
  const isBlank = !text.trim();
  const field = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    if (!takesFocus) return;
    field.current?.focus();
    return keepFieldFocusedOnDoubleClick(field.current);
  }, [takesFocus]);

  function submit(event?: FormEvent) {
    event?.preventDefault();
    // The keyboard shortcut gets here even while Send is disabled, so the check has to be repeated
    // in code.
    if (isSending || isBlank) return;
    onSend().catch(() => {
      // Disabling Send during the request can drop the focus to the body. It returns to the field
      // from there or from within the form, but isn't taken from a control elsewhere that the user
      // has moved to.
      const { activeElement } = document;
      const canTakeFocus =
        activeElement === document.body || field.current?.form?.contains(activeElement);
      if (canTakeFocus) field.current?.focus();
    });
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key === 'Escape' && !isSending) {
      // Keeps an Escape that closes the editor from also reaching handlers further up.
      event.stopPropagation();
      onClose();
    } else if (event.key === 'Enter' && (event.metaKey || event.ctrlKey)) {
      event.preventDefault();
      submit();
    }
  }

  return (
    <form className="chat-user-message-editor" onSubmit={submit}>
      <Textarea
        ref={field}
        aria-label="Edit prompt"
        value={text}
        readOnly={isSending}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <footer>
        {!isSending && <p>Edited message not sent yet</p>}
        <Button variant="outline" size="sm" disabled={isSending} onClick={onClose}>
          Cancel
        </Button>
        <Button type="submit" size="sm" disabled={isSending || isBlank}>
          {isSending && <Icon icon={LoaderCircle} size={14} className="is-spinning" />}
          {isSending ? 'Sending…' : 'Send'}
        </Button>
      </footer>
    </form>
  );
}
