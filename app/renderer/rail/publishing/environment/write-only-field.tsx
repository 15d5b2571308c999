import { type ReactNode, useId, useState } from 'react';
import { Input } from '../../../kit';

interface WriteOnlyFieldProps {
  /** Shown above the field. */
  title: ReactNode;
  label: string;
  placeholder?: string;
  value: string;
  disabled?: boolean;
  autoFocus?: boolean;
  onChange(value: string): void;
}

/** A field for a secret value, which is never displayed. */
export function SecretField({ title, label, value, onChange, ...input }: WriteOnlyFieldProps) {
  const id = useId();
  const [hasRejectedPaste, setHasRejectedPaste] = useState(false);
  return (
    <div className="write-only-field">
      <label htmlFor={id}>{title}</label>
      <Input
        id={id}
        type="password"
        autoComplete="new-password"
        aria-label={label}
        aria-describedby={hasRejectedPaste ? `${id}-note` : undefined}
        value={value}
        {...input}
        onChange={(event) => {
          setHasRejectedPaste(false);
          onChange(event.target.value);
        }}
        onPaste={(event) => {
          // Rejects a text of several lines, because the field would join them without a warning.
          if (!/[\r\n]/.test(event.clipboardData.getData('text').trim())) return;
          event.preventDefault();
          setHasRejectedPaste(true);
        }}
      />
      {hasRejectedPaste && (
        <p id={`${id}-note`} role="alert">
          Values can’t contain line breaks. Encode multi-line values with base64.
        </p>
      )}
    </div>
  );
}
