/*
 * Renders an email field in which finished addresses appear as removable tags in front of the text
 * still being typed. The parent owns both parts: every edit computes a new list and text, hands
 * them to onChange, and shows up once the parent renders the new value. Invalid addresses become
 * tags too and are merely marked, so the code that sends the invitations has to check them.
 */
import { X } from 'lucide-react';
import { type KeyboardEvent, useRef } from 'react';
import { classNames, Icon } from '../../kit';
import {
  addRecipients,
  isValidInviteEmail,
  splitEmailList,
  splitRecipientInput,
} from './recipients';

export interface Recipients {
  emails: string[];
  /**
   * Text that is not yet part of emails. Code that submits the recipients must add it, or the last
   * address is lost.
   */
  typed: string;
}

interface RecipientFieldProps {
  value: Recipients;
  onChange(value: Recipients): void;
}

/** A field for email addresses, which can be typed one by one or pasted as a list. */
export function RecipientField({ value: { emails, typed }, onChange }: RecipientFieldProps) {
  const isInvalid = !emails.every(isValidInviteEmail);
  const field = useRef<HTMLInputElement>(null);
  const remove = (removed: string) => {
    // The clicked button disappears together with its tag, so focus moves back to the input.
    onChange({ emails: emails.filter((email) => email !== removed), typed });
    field.current?.focus();
  };

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Enter' && typed.trim()) {
      // Keeps Enter from submitting the surrounding form while there is text to turn into tags.
      // Once the field is empty, Enter is left alone and can submit.
      event.preventDefault();
      onChange({ emails: addRecipients(emails, splitEmailList(typed)), typed: '' });
    } else if (event.key === 'Backspace' && !typed) {
      // With no tags left, slice simply returns another empty list.
      onChange({ emails: emails.slice(0, -1), typed });
    }
  };

  return (
    <div
      className={classNames(
        'app-invite-modal__tag-field',
        isInvalid && 'app-invite-modal__tag-field--invalid',
      )}
    >
      {emails.map((email) => (
        <span
          key={email}
          className={classNames(
            'app-invite-modal__tag',
            !isValidInviteEmail(email) && 'app-invite-modal__tag--invalid',
          )}
        >
          {email}
          <button type="button" aria-label={`Remove ${email}`} onClick={() => remove(email)}>
            <Icon icon={X} size={12} />
          </button>
        </span>
      ))}
      <input
        ref={field}
        id="invite-emails"
        aria-label="Email addresses"
        aria-invalid={isInvalid || undefined}
        autoComplete="off"
        spellCheck={false}
        value={typed}
        placeholder={emails.length > 0 ? 'Add email' : 'ada@example.com, tim@example.com'}
        onKeyDown={onKeyDown}
        onChange={(event) => {
          const { complete, typed: remainingText } = splitRecipientInput(event.target.value);
          onChange({ emails: addRecipients(emails, complete), typed: remainingText });
        }}
      />
    </div>
  );
}
