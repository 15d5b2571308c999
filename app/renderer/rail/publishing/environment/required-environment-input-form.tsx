import { type FormEvent, useEffect, useId, useRef, useState } from 'react';
import { BusyRing } from '../../../identity/busy-ring';
import { Button, ErrorBanner } from '../../../kit';
import { getFailureMessage } from '../../../services/cloud/errors/failure-text';
import { SecretField } from './write-only-field';
import './environment.css';

interface RequiredEnvironmentInputFormProps {
  names: readonly string[];
  initialValues?: Record<string, string>;
  /** Called with all values when the user changes one, and with none after they have been submitted. */
  onChange(values: Record<string, string>): void;
  submit(values: Record<string, string>): Promise<void>;
}

/** Asks for the environment values that a deployment needs to continue. */
export function RequiredEnvironmentInputForm({
  names,
  initialValues = {},
  onChange,
  submit,
}: RequiredEnvironmentInputFormProps) {
  const id = useId();
  const [values, setValues] = useState(initialValues);
  const [isSubmitting, setIsSubmitting] = useState(false);
  const [error, setError] = useState<string | null>(null);
  // The form, which is scrolled into view, because it may be below a long history.
  const section = useRef<HTMLElement>(null);
  useEffect(() => {
    // The effect needs braces, so that it returns nothing. In newer browsers, `scrollIntoView` returns a promise, which
    // React would treat as a cleanup function.
    section.current?.scrollIntoView({ block: 'nearest' });
  }, []);
  const changeValues = (newValues: Record<string, string>) => {
    setValues(newValues);
    onChange(newValues);
  };
  const canSubmit = !isSubmitting && names.length > 0 && names.every((name) => values[name]);

  async function send(event: FormEvent): Promise<void> {
    event.preventDefault();
    if (!canSubmit) return;
    setIsSubmitting(true);
    setError(null);
    try {
      await submit(Object.fromEntries(names.map((name) => [name, values[name] ?? ''])));
      changeValues({});
    } catch (failure) {
      setError(getFailureMessage(failure, 'Could not submit the required environment values.'));
    } finally {
      setIsSubmitting(false);
    }
  }

  return (
    <section
      ref={section}
      className="required-values"
      aria-label="Required publish environment input"
    >
      <h3>Required environment values</h3>
      <p id={id}>
        Enter the values needed to continue this publish. Values are sent directly to Vostrel and
        are never shown here.
      </p>
      <form aria-describedby={id} onSubmit={(event) => void send(event)}>
        {names.map((name) => (
          <SecretField
            key={name}
            title={<code>{name}</code>}
            label={`Value for ${name}`}
            value={values[name] ?? ''}
            disabled={isSubmitting}
            onChange={(value) => changeValues({ ...values, [name]: value })}
          />
        ))}
        {error && <ErrorBanner title={error} />}
        <Button type="submit" size="sm" disabled={!canSubmit}>
          {isSubmitting && <BusyRing />}
          Continue publishing
        </Button>
      </form>
    </section>
  );
}
