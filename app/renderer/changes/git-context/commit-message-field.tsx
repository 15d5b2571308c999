import { Textarea } from '../../kit';

/** The message that the user writes for the next commit. */
export interface CommitMessage {
  message: string;
  setMessage(message: string): void;
}

/** Shows the text field for a commit message. Enter submits the form, and Shift+Enter begins a new line. */
export function CommitMessageField({
  message,
  setMessage,
  disabled,
}: CommitMessage & { disabled: boolean }) {
  return (
    <Textarea
      rows={1}
      aria-label="Commit message"
      placeholder="Message (generated if empty)"
      value={message}
      disabled={disabled}
      onChange={(event) => setMessage(event.target.value)}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' || event.shiftKey) return;
        event.preventDefault();
        event.currentTarget.form?.requestSubmit();
      }}
    />
  );
}
