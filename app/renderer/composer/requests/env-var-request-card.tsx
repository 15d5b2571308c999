/*
 * Shows a form with one field per requested variable and turns it into an answer with changed,
 * skipped and kept names. What the user types goes through `useTypedValues`, which holds it in
 * state and mirrors it into a map by request ID, so it survives unmounting until the card is
 * answered. Errors and the permission to save are derived from that state on each render rather
 * than stored. Only a refused paste is recorded, because the refused text never reaches the field.
 */
import { KeyRound, Lock } from 'lucide-react';
import { type ChangeEvent, type FormEvent, useEffect, useId, useRef, useState } from 'react';
import { Badge, Button, Icon, Input, Textarea } from '../../kit';
import { useIgnoreEarlyClicksOnQuestion } from '../../kit/use-ignore-early-clicks';
import { ENV_SECRET_LINE_BREAK_ERROR, getEnvSecretError } from './env-secret-error';
import './env-var-request-card.css';

interface EnvVar {
  name: string;
  required?: boolean;
  /** Defaults to true. */
  secret?: boolean;
  description?: string;
  example?: string;
  /** Whether the variable already has a saved value, which is never shown. */
  isKnown?: boolean;
}

/** A request for values that the agent needs in an environment file, but may not see. */
interface EnvVarRequest {
  requestId: string;
  envFilePath: string;
  vars: EnvVar[];
}

/**
 * Each requested variable ends up in one place: `skipped` if its box is ticked, `kept` if it has a
 * saved value and was left empty, and otherwise `values`.
 */
interface EnvVarAnswer {
  requestId: string;
  values: Record<string, string>;
  skipped: string[];
  /** The names of the variables whose saved values don't change. */
  kept: string[];
}

interface EnvVarFieldProps {
  variable: EnvVar;
  value: string;
  isSkipped: boolean;
  error: string | null;
  busy: boolean;
  onChange(value: string): void;
  /** Called when the user pastes a secret, with whether it was refused. */
  onPasteSecret(isRefused: boolean): void;
  onSkip(isSkipped: boolean): void;
}

/**
 * A variable counts as secret unless `secret` is explicitly false, so leaving it out hides the
 * value.
 */
const isSecret = ({ secret }: EnvVar) => secret !== false;

function EnvVarField(props: EnvVarFieldProps) {
  const { variable, value, isSkipped, error, busy, onChange, onPasteSecret, onSkip } = props;
  const { name, required, description, example, isKnown } = variable;
  const id = useId();
  // Holds the IDs of only those notes that are rendered. With neither a description nor an error,
  // the joined string is empty and the attribute is left out.
  const notes = [description && `${id}-description`, error && `${id}-error`].filter(Boolean);
  const field = {
    id,
    value,
    placeholder: isKnown ? '••••••••' : example || name,
    autoComplete: 'off',
    spellCheck: false,
    disabled: busy || isSkipped,
    'aria-invalid': error ? true : undefined,
    'aria-describedby': notes.join(' ') || undefined,
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      onChange(target.value),
  };
  return (
    <div className="env-var-request-card__field">
      <div className="env-var-request-card__name">
        <label htmlFor={id}>
          {isSecret(variable) && <Icon icon={Lock} size={14} />}
          <code>{name}</code>
        </label>
        {required && !isKnown && <Badge>Required</Badge>}
        {isKnown && <Badge>Already saved</Badge>}
        <label className="env-var-request-card__skip">
          <input
            type="checkbox"
            checked={isSkipped}
            disabled={busy}
            aria-label={`Skip ${name}`}
            onChange={(event) => onSkip(event.target.checked)}
          />
          Skip
        </label>
      </div>
      {description && <p id={`${id}-description`}>{description}</p>}
      {isSecret(variable) ? (
        <Input
          {...field}
          type="password"
          onPaste={(event) => {
            // Rejects a secret with line breaks, because the field would replace them with spaces. Ignores line breaks
            // at the end.
            const text = event.clipboardData.getData('text').trimEnd();
            // The end is already trimmed: `abc\n` passes, while `one\ntwo` is refused.
            const isRefused = /[\r\n]/.test(text);
            if (isRefused) event.preventDefault();
            // Also reported for accepted pastes, which clears an earlier refusal.
            onPasteSecret(isRefused);
          }}
        />
      ) : (
        <Textarea
          {...field}
          rows={1}
          onKeyDown={(event) => {
            // Enter submits, as it does in a single-line input, and Shift+Enter adds a line.
            // `requestSubmit` fires the form's submit event, so the checks in `submit` still run.
            if (event.key !== 'Enter' || event.shiftKey) return;
            event.preventDefault();
            event.currentTarget.form?.requestSubmit();
          }}
        />
      )}
      {error && (
        <p id={`${id}-error`} className="env-var-request-card__error" role="alert">
          {error}
        </p>
      )}
    </div>
  );
}

interface EnvVarRequestCardProps {
  request: EnvVarRequest;
  hidden?: boolean;
  busy?: boolean;
  error?: string | null;
  onSubmit(answer: EnvVarAnswer): void;
  onDismiss(): void;
}

interface TypedValues {
  values: Record<string, string>;
  skipped: readonly string[];
  /** The names of the secrets whose last pasted value was refused, and that haven't changed since then. */
  refused: readonly string[];
}

/**
 * The values that the user has typed into unanswered cards, by request ID. They are kept while the user looks at
 * another chat, but only in this window's memory.
 */
const unanswered = new Map<string, TypedValues>();

/**
 * Reads the map only when the component mounts, which is why each request needs its own `key`.
 * Afterwards the effect writes every change back, or deletes the entry once the card is answered.
 */
function useTypedValues(requestId: string, error: string | null | undefined) {
  const [typed, setTyped] = useState<TypedValues>(
    () => unanswered.get(requestId) ?? { values: {}, skipped: [], refused: [] },
  );
  const [isAnswered, setIsAnswered] = useState(false);
  // An error after an answer means that the values are still needed, so the effect stores them
  // again. This sets state during rendering, and the check of `isAnswered` keeps it from repeating
  // endlessly.
  if (error && isAnswered) setIsAnswered(false);
  useEffect(() => {
    if (isAnswered) unanswered.delete(requestId);
    else unanswered.set(requestId, typed);
  }, [requestId, typed, isAnswered]);
  return { typed, setTyped, noteAnswer: () => setIsAnswered(true) };
}

/** Returns the names with this one added or removed. */
function setListed(names: readonly string[], name: string, isListed: boolean): string[] {
  // Removing the name first prevents duplicates: adding `A` to `['A', 'B']` gives `['B', 'A']`.
  const others = names.filter((other) => other !== name);
  return isListed ? [...others, name] : others;
}

/** A card that asks the user for values of an environment file. Render it with a new `key` for each request. */
export function EnvVarRequestCard({
  request: { requestId, envFilePath, vars },
  hidden,
  busy = false,
  error,
  onSubmit,
  onDismiss,
}: EnvVarRequestCardProps) {
  const card = useRef<HTMLElement>(null);
  const { isUnread, guard } = useIgnoreEarlyClicksOnQuestion(card, requestId);
  const { typed, setTyped, noteAnswer } = useTypedValues(requestId, error);
  const { values, skipped, refused } = typed;
  const requestedVars = vars.filter(({ name }) => !skipped.includes(name));
  const getTypedValue = (name: string) => values[name] ?? '';
  // A refusal comes before the check of the typed value, which can't reveal it: the field still
  // holds what it held before the paste. Skipped variables have no error, so skipping is a way out
  // of one.
  const getError = (variable: EnvVar) => {
    if (!isSecret(variable) || skipped.includes(variable.name)) return null;
    return refused.includes(variable.name)
      ? ENV_SECRET_LINE_BREAK_ERROR
      : getEnvSecretError(getTypedValue(variable.name));
  };
  // Only a completely empty field keeps the saved value. A single space counts as a change, and
  // then fails the check for required variables.
  const unchangedVars = requestedVars.filter(
    ({ name, isKnown }) => isKnown && getTypedValue(name) === '',
  );
  // Includes optional variables that were left empty and have no saved value. They are submitted
  // as empty strings.
  const changedVars = requestedVars.filter((variable) => !unchangedVars.includes(variable));
  const canSave =
    !busy &&
    !vars.some(getError) &&
    changedVars.every(({ name, required }) => !required || getTypedValue(name).trim() !== '');

  const submit = (event: FormEvent) => {
    event.preventDefault();
    // Both checks are needed here. Enter in a text area calls `requestSubmit`, which works even
    // while the button is disabled, and `isUnread` sets only `aria-disabled`, which blocks nothing
    // by itself.
    if (!canSave || isUnread) return;
    // Removes the typed values, secrets included, from the map. They stay in this component's
    // state in case saving fails.
    noteAnswer();
    onSubmit({
      requestId,
      values: Object.fromEntries(changedVars.map(({ name }) => [name, getTypedValue(name)])),
      skipped: [...skipped],
      kept: unchangedVars.map(({ name }) => name),
    });
  };
  // Dismissing is an answer too, so the typed values are not offered again.
  const dismiss = () => {
    noteAnswer();
    onDismiss();
  };

  // Typing clears a refusal, because the field then holds a new text. Skipping changes neither the
  // value nor the refusal, so both are back when the box is unticked.
  return (
    <section
      ref={card}
      className="permission-request-card env-var-request-card"
      aria-live="polite"
      hidden={hidden}
      {...guard}
    >
      <h2 className="permission-request-card__eyebrow">
        <Icon icon={KeyRound} />
        Environment Values
      </h2>
      <p className="permission-request-card__label">
        Write to: <code>{envFilePath}</code>
      </p>
      <p className="permission-request-card__reason">
        Agents can see the variable names, but not their values.
      </p>
      <form onSubmit={submit}>
        <div className="env-var-request-card__fields">
          {vars.map((variable) => (
            <EnvVarField
              key={variable.name}
              variable={variable}
              value={getTypedValue(variable.name)}
              isSkipped={skipped.includes(variable.name)}
              error={getError(variable)}
              busy={busy}
              onChange={(value) =>
                setTyped({
                  ...typed,
                  values: { ...values, [variable.name]: value },
                  refused: setListed(refused, variable.name, false),
                })
              }
              onPasteSecret={(isRefused) =>
                setTyped({ ...typed, refused: setListed(refused, variable.name, isRefused) })
              }
              onSkip={(isSkipped) =>
                setTyped({ ...typed, skipped: setListed(skipped, variable.name, isSkipped) })
              }
            />
          ))}
        </div>
        {error && (
          <p className="env-var-request-card__error" role="alert">
            {error}
          </p>
        )}
        <div className="permission-request-card__actions">
          <Button type="submit" size="sm" disabled={!canSave} aria-disabled={isUnread || undefined}>
            Save Values
          </Button>
          <Button
            variant="ghost"
            size="sm"
            disabled={busy}
            aria-disabled={isUnread || undefined}
            onClick={dismiss}
          >
            Dismiss
          </Button>
        </div>
      </form>
    </section>
  );
}
