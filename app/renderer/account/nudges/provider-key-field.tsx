import { LoaderCircle } from 'lucide-react';
import { useId, useState, useSyncExternalStore } from 'react';
import { Button, Icon, Input } from '../../kit';
import { createApiKeys } from '../provider-keys/api-keys';
import { providerOfKey } from '../provider-keys/key-rows';
import { useProviderConfig } from '../use-provider-config';

const LABEL = 'Anthropic or OpenAI API key';

/** Connects the provider whose key is put into it. */
export function ProviderKeyField() {
  const { setAvailableProviders, refreshCredentialState } = useProviderConfig();
  const [keys] = useState(() => createApiKeys(setAvailableProviders, refreshCredentialState));
  const { busy, error } = useSyncExternalStore(keys.subscribe, keys.getSnapshot);
  const [key, setKey] = useState('');
  const errorId = useId();
  const isLocked = busy !== null || key.trim() === '';
  return (
    <form
      className="provider-key-field"
      onSubmit={(event) => {
        event.preventDefault();
        const provider = providerOfKey(key);
        keys.edit(provider, key);
        void keys.save(provider);
      }}
    >
      <Input
        type="password"
        value={key}
        placeholder={LABEL}
        autoComplete="off"
        spellCheck={false}
        aria-label={LABEL}
        aria-describedby={error ? errorId : undefined}
        aria-invalid={error !== null}
        onChange={(event) => {
          keys.edit(providerOfKey(key), '');
          setKey(event.target.value);
        }}
      />
      <Button type="submit" variant="outline" aria-disabled={isLocked}>
        {busy && <Icon icon={LoaderCircle} size={14} className="is-spinning" />}
        Connect
      </Button>
      {error && (
        <p id={errorId} role="alert">
          {error.message}
        </p>
      )}
    </form>
  );
}
