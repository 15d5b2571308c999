/*
 * Keeps the typed text in local state, derives the provider from it on each render, and hands the
 * key to a form store only on submission. The store then reports through its snapshot whether a
 * save is running and how it failed, which controls the spinner and the message below the field.
 */
import { LoaderCircle } from 'lucide-react';
import { useId, useState, useSyncExternalStore } from 'react';
import { Button, Icon, Input } from '../../kit';
import { createApiKeyForm } from '../provider-keys/api-keys';
import { guessApiKeyProvider } from '../provider-keys/key-rows';
import { useProviderConfig } from '../use-provider-config';

const LABEL = 'Anthropic or OpenAI API key';

/** Shows a field for an API key, and connects the provider that the key belongs to. */
export function ProviderKeyField() {
  const { refreshCredentialState } = useProviderConfig();
  // The initializer runs once per mounted field, so its renders share one form store. A new store
  // on each render would lose the running save and its error.
  const [keys] = useState(() => createApiKeyForm(refreshCredentialState));
  const { busy, error } = useSyncExternalStore(keys.subscribe, keys.getSnapshot);
  const [key, setKey] = useState('');
  const errorId = useId();
  const provider = guessApiKeyProvider(key);
  const isLocked = busy !== null || key.trim() === '' || provider === null;
  const problem = provider
    ? error?.message
    : 'This is an OpenRouter key. Connect OpenRouter in Settings instead.';
  return (
    <form
      className="provider-key-field"
      onSubmit={(event) => {
        event.preventDefault();
        if (!provider) return;
        // `save` only receives the provider, so the key must be entered in the form first.
        keys.edit(provider, key);
        void keys.save(provider);
      }}
    >
      <div>
        <Input
          type="password"
          value={key}
          placeholder={LABEL}
          autoComplete="off"
          spellCheck={false}
          aria-label={LABEL}
          aria-describedby={problem ? errorId : undefined}
          aria-invalid={problem !== undefined}
          onChange={(event) => {
            // `provider` still comes from the text before this change, so its entry is emptied
            // even if the new text belongs to another provider.
            if (provider) keys.edit(provider, '');
            setKey(event.target.value);
          }}
        />
        {problem ? (
          <p id={errorId} role="alert">
            {problem}
          </p>
        ) : (
          // Shown in place of an error message, so that the form keeps its height.
          busy && <p role="status">Checking this key…</p>
        )}
      </div>
      <Button type="submit" variant="outline" aria-disabled={isLocked}>
        {busy && <Icon icon={LoaderCircle} size={14} className="is-spinning" />}
        Connect
      </Button>
    </form>
  );
}
