import { KeyRound, Lock } from 'lucide-react';
import { type ChangeEvent, type FormEvent, useEffect, useId, useRef, useState } from 'react';
import { Badge, Button, Icon, Input, Textarea } from '../../kit';
import { useTimeToRead } from '../../kit/use-time-to-read';
import { ENV_SECRET_LINES, envSecretError } from './env-secret-error';
import './env-var-request-card.css';

interface EnvVar {
  name: string;
  required?: boolean;
  /** Unless it says false. */
  secret?: boolean;
  description?: string;
  example?: string;
  /** Has been saved before, where nobody sees it. */
  isKnown?: boolean;
}

/** Values that the agent needs in an environment file and may not see. */
interface EnvVarRequest {
  requestId: string;
  envFilePath: string;
  vars: EnvVar[];
}

interface EnvVarAnswer {
  requestId: string;
  values: Record<string, string>;
  skipped: string[];
  /** Stay as they were saved before. */
  kept: string[];
}

interface EnvVarFieldProps {
  variable: EnvVar;
  value: string;
  isSkipped: boolean;
  busy: boolean;
  onChange(value: string): void;
  onSkip(isSkipped: boolean): void;
}

const isSecret = ({ secret }: EnvVar) => secret !== false;
const errorOf = (variable: EnvVar, value: string) =>
  isSecret(variable) ? envSecretError(value) : null;

function EnvVarField({ variable, value, isSkipped, busy, onChange, onSkip }: EnvVarFieldProps) {
  const { name, required, description, example, isKnown } = variable;
  const id = useId();
  const [hadLines, setHadLines] = useState(false);
  const error = isSkipped ? null : hadLines ? ENV_SECRET_LINES : errorOf(variable, value);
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
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => {
      setHadLines(false);
      onChange(target.value);
    },
  };
  return (
    <div className="env-var-request-card__field">
      <div className="env-var-request-card__name">
        <label htmlFor={id}>
          {isSecret(variable) && <Icon icon={Lock} size={14} />}
          <code>{name}</code>
        </label>
        {required && !isKnown && <Badge>Required</Badge>}
        {isKnown && <Badge>Saved before</Badge>}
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
            // The field would put spaces in place of the breaks. Those at the end it leaves out.
            const text = event.clipboardData.getData('text').trimEnd();
            setHadLines(/[\r\n]/.test(text));
            if (/[\r\n]/.test(text)) event.preventDefault();
          }}
        />
      ) : (
        <Textarea
          {...field}
          rows={1}
          onKeyDown={(event) => {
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
  /** Why the last answer was not saved. */
  error?: string | null;
  onSubmit(answer: EnvVarAnswer): void;
  onDismiss(): void;
}

interface Typed {
  values: Record<string, string>;
  skipped: readonly string[];
}

/**
 * What stands in cards that wait for their user, who may look at another chat first. By request, and in
 * this window's memory alone.
 */
const unanswered = new Map<string, Typed>();

function useTyped(requestId: string, error: string | null | undefined) {
  const [typed, setTyped] = useState<Typed>(
    () => unanswered.get(requestId) ?? { values: {}, skipped: [] },
  );
  const [isAnswered, setIsAnswered] = useState(false);
  if (error && isAnswered) setIsAnswered(false);
  useEffect(() => {
    if (isAnswered) unanswered.delete(requestId);
    else unanswered.set(requestId, typed);
  }, [requestId, typed, isAnswered]);
  return { typed, setTyped, noteAnswer: () => setIsAnswered(true) };
}

/** Asks the user for values of an environment file. Another request is another card. */
export function EnvVarRequestCard({
  request: { requestId, envFilePath, vars },
  hidden,
  busy = false,
  error,
  onSubmit,
  onDismiss,
}: EnvVarRequestCardProps) {
  const card = useRef<HTMLElement>(null);
  const { isUnread, guard } = useTimeToRead(card, requestId);
  const { typed, setTyped, noteAnswer } = useTyped(requestId, error);
  const { values, skipped } = typed;
  const asked = vars.filter(({ name }) => !skipped.includes(name));
  const typedFor = (name: string) => values[name] ?? '';
  const kept = asked.filter(({ name, isKnown }) => isKnown && typedFor(name) === '');
  const given = asked.filter((variable) => !kept.includes(variable));
  const canSave =
    !busy &&
    given.every(
      (variable) =>
        !errorOf(variable, typedFor(variable.name)) &&
        (!variable.required || typedFor(variable.name).trim() !== ''),
    );

  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!canSave || isUnread) return;
    noteAnswer();
    onSubmit({
      requestId,
      values: Object.fromEntries(given.map(({ name }) => [name, typedFor(name)])),
      skipped: [...skipped],
      kept: kept.map(({ name }) => name),
    });
  };
  const dismiss = () => {
    noteAnswer();
    onDismiss();
  };
  const skip = (name: string, isSkipped: boolean) => {
    const others = skipped.filter((other) => other !== name);
    setTyped({ values, skipped: isSkipped ? [...others, name] : others });
  };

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
      <p className="permission-request-card__reason">Agents learn the names, not the values.</p>
      <form onSubmit={submit}>
        <div className="env-var-request-card__fields">
          {vars.map((variable) => (
            <EnvVarField
              key={variable.name}
              variable={variable}
              value={typedFor(variable.name)}
              isSkipped={skipped.includes(variable.name)}
              busy={busy}
              onChange={(value) =>
                setTyped({ skipped, values: { ...values, [variable.name]: value } })
              }
              onSkip={(isSkipped) => skip(variable.name, isSkipped)}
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
