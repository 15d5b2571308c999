import { LoaderCircle } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import { Button, ErrorBanner, Icon } from '../../kit';
import type { SignInRowView } from './sign-in-row-views';

export function ProviderSignInRow({
  mark,
  title,
  view: { detail, note, error, remedy, action, isBusy },
  isLocked = false,
  onAction,
  onFixError: fixError,
}: {
  mark: ReactNode;
  title: string;
  view: SignInRowView;
  /** Whether the button is disabled, because its action is running and can't be canceled. */
  isLocked?: boolean;
  onAction(): void;
  onFixError(): void;
}) {
  const button = useRef<HTMLButtonElement>(null);
  const startRemedy = () => {
    // The clicked button disappears together with the error, so the row's main button gets the focus.
    button.current?.focus();
    fixError();
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is only meant for forms
    <div role="group" aria-label={title} className="setting sign-in-row">
      <span className="setting__mark">{mark}</span>
      <div className="setting__text">
        <h3>{title}</h3>
        <p>{detail}</p>
        {note && <p>{note}</p>}
      </div>
      {action && (
        <Button
          ref={button}
          variant="outline"
          size="sm"
          aria-disabled={isLocked}
          onClick={isLocked ? undefined : onAction}
        >
          {isBusy && <Icon icon={LoaderCircle} size={14} className="is-spinning" />}
          {action}
        </Button>
      )}
      {error && (
        <ErrorBanner
          title={error}
          className="error-banner--soft"
          action={remedy ? { label: remedy, onClick: startRemedy, disabled: isBusy } : undefined}
        />
      )}
    </div>
  );
}
