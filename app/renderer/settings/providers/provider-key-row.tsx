/*
 * Shows the API key of one provider as a form with a text field, a visibility button and one
 * action button. The drafts, the visibility and the saved status come from `state`, and changes to
 * them go through `keys`, so the row itself only remembers whether the removal dialog is open.
 * Saving goes through the form's submit event, while removing needs a confirmation in the dialog.
 */
import { Check, Eye, EyeOff, LoaderCircle, Save, Trash2 } from 'lucide-react';
import { useId, useState } from 'react';
import type { ValidationStatus } from '../../../shared/channels/credentials';
import type { ApiKeys } from '../../account/provider-keys/api-keys';
import {
  type ApiKeyRowView,
  type ApiKeysState,
  createApiKeyRowView,
  type KeyProvider,
  keyFields,
} from '../../account/provider-keys/key-rows';
import { Badge, Button, ConfirmDialog, Icon, IconButton, Input, ProviderLogo } from '../../kit';
import type { CredentialReadiness } from '../../services/cloud/credentials/provider-configuration';

/** Says that an API key is saved, and whether the provider accepts it. */
function SavedKeyMark({ label, status }: { label: string; status: ValidationStatus }) {
  // A status other than "valid" or "invalid" gives a warning with the word "unverified", so a key
  // that hasn't been confirmed doesn't look accepted.
  if (status !== 'valid') {
    return (
      <Badge variant={status === 'invalid' ? 'error' : 'warning'}>
        Saved • {status === 'invalid' ? status : 'unverified'}
      </Badge>
    );
  }
  // The icon has no text, so the span acts as an image with a label for screen readers.
  return (
    <span
      role="img"
      aria-label={`${label} API key is valid`}
      title="Valid API key"
      className="provider-key__valid"
    >
      <Icon icon={Check} size={14} />
    </span>
  );
}

/**
 * The button next to an API key. It saves the key that the user has typed. If the field is empty, it removes the saved
 * key.
 */
function ProviderKeyAction({
  action: { operation, name, isDisabled, isRunning },
  onRemove,
}: {
  action: ApiKeyRowView['action'];
  onRemove(): void;
}) {
  // A save button submits the form and has no click handler, so a click and the Enter key take the
  // same path. A remove button needs the type "button", or a click would submit the form as well.
  // Because `aria-disabled` doesn't block clicks, the remove handler is left out while the action
  // is disabled.
  const isSave = operation === 'save';
  return (
    <Button
      type={isSave ? 'submit' : 'button'}
      variant={isSave ? 'default' : 'ghost'}
      size="icon-sm"
      title={name}
      aria-label={name}
      className={isSave ? undefined : 'icon-button'}
      // Uses `aria-disabled`, because with `disabled`, the button would lose the focus while the key is being saved.
      aria-disabled={isDisabled}
      onClick={isSave || isDisabled ? undefined : onRemove}
    >
      {isRunning ? (
        <Icon icon={LoaderCircle} className="is-spinning" />
      ) : (
        <Icon icon={isSave ? Save : Trash2} />
      )}
    </Button>
  );
}

export function ProviderKeyRow({
  provider,
  state,
  readiness,
  keys,
}: {
  provider: KeyProvider;
  state: ApiKeysState;
  readiness: CredentialReadiness | null;
  keys: ApiKeys;
}) {
  // Connects the field to the paragraph with the description or error. The id has to be unique,
  // because a page can contain several of these rows.
  const noteId = useId();
  // The remove button only sets this to true. The key is removed after the user confirms.
  const [isAsking, setIsAsking] = useState(false);
  // An error takes the place of the description in the same live region, so screen readers
  // announce it. The field is marked as invalid whenever `error` is not null.
  const { saved, placeholder, error, action } = createApiKeyRowView(provider, state, readiness);
  const { label, description, docs } = keyFields[provider];
  // Switches the field between plain text and dots. The draft itself stays the same.
  const isShown = state.shown[provider];
  return (
    <form
      aria-label={`${label} API key`}
      className="setting"
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and navigate away from the
        // current page.
        event.preventDefault();
        void keys.save(provider);
      }}
    >
      <span className="setting__mark">
        <ProviderLogo provider={provider} size={20} />
      </span>
      <div className="setting__text">
        <h3>
          {label}
          {saved && <SavedKeyMark label={label} status={saved} />}
        </h3>
        <p id={noteId} aria-live="polite" className={error ? 'provider-key__error' : undefined}>
          {error ?? description}
          {error && (
            <>
              {' '}
              <a
                href={docs}
                target="_blank"
                rel="noreferrer"
                aria-label={`Docs: ${label} API error documentation`}
              >
                Docs
              </a>
            </>
          )}
        </p>
      </div>
      <div className="provider-key__field">
        <Input
          type={isShown ? 'text' : 'password'}
          value={state.drafts[provider]}
          placeholder={placeholder}
          autoComplete="off"
          spellCheck={false}
          aria-label={`${label} API key`}
          aria-describedby={noteId}
          aria-invalid={error !== null}
          onChange={(event) => keys.edit(provider, event.target.value)}
        />
        <IconButton
          icon={isShown ? EyeOff : Eye}
          title={`${isShown ? 'Hide' : 'Show'} ${label} API key`}
          size={16}
          className="provider-key__eye"
          onClick={() => keys.toggleShown(provider)}
        />
      </div>
      <ProviderKeyAction action={action} onRemove={() => setIsAsking(true)} />
      <ConfirmDialog
        open={isAsking}
        title={`Remove ${label} API key?`}
        description="This deletes the saved key from this device. Vostrel will stop using it until you add a new key."
        confirmLabel="Remove key"
        onCancel={() => setIsAsking(false)}
        onConfirm={() => {
          // Closes the dialog right away instead of waiting until the key has been removed.
          setIsAsking(false);
          void keys.remove(provider);
        }}
      />
    </form>
  );
}
