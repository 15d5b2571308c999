import { Textarea } from '../../kit';

/** The user's own words for the next commit. */
export interface CommitMessage {
  message: string;
  setMessage(message: string): void;
}

/** Enter commits, as in a field of one line; with Shift it begins another. */
export function CommitMessageField({
  message,
  setMessage,
  disabled,
}: CommitMessage & { disabled: boolean }) {
  return (
    <Textarea
      rows={1}
      aria-label="Describe this commit"
      placeholder="Message, or leave it to the model"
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
