import { Slot } from 'radix-ui';
import { type ReactElement, type ReactNode, useId } from 'react';
import { classNames } from './class-names';

export type FieldProps = {
  label: ReactNode;
  /** Shown below the control. */
  hint?: ReactNode;
  /** An error message, which replaces the hint and marks the control as invalid. */
  error?: ReactNode;
  className?: string;
  /** The control, such as an `Input` or a `RadioGroup`. It gets its ID and its label from the field. */
  children: ReactElement;
};

/** A control in a form, with its label. */
export function Field({ label, hint, error, className, children }: FieldProps) {
  const id = useId();
  const note = error || hint;
  return (
    <div data-slot="field" className={classNames('field', className)}>
      <label id={`${id}-label`} htmlFor={id} className="field__label">
        {label}
      </label>
      <Slot.Root
        id={id}
        aria-labelledby={`${id}-label`}
        aria-describedby={note ? `${id}-note` : undefined}
        aria-invalid={error ? true : undefined}
      >
        {children}
      </Slot.Root>
      {note && (
        <p id={`${id}-note`} className="field__note" data-error={Boolean(error) || undefined}>
          {note}
        </p>
      )}
    </div>
  );
}
