import { withDeadline } from '../../../../base/common/deadline';
import { toast } from '../../kit';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { localKeys } from '../../services/platform/local-keys';
import { createSnapshotStore } from '../../services/snapshot-store';
import { type ApiKeysState, type KeyProvider, keyFields } from './key-rows';

/**
 * After a key was saved or removed, the form waits at most this long until the credentials are reloaded. If the reload
 * takes longer, it continues in the background.
 */
const READ_TIMEOUT_MS = 3000;

const UNTOUCHED: ApiKeysState = {
  drafts: { anthropic: '', openai: '' },
  shown: { anthropic: false, openai: false },
  busy: null,
  error: null,
};

/** Creates the state and the actions of the API key fields. Unsaved keys exist only in this state. */
export function createApiKeyForm(onCredentialStateChanged: () => Promise<unknown>) {
  const { getSnapshot, publish, subscribe } = createSnapshotStore(UNTOUCHED);
  const change = (changes: Partial<ApiKeysState>) =>
    publish((current) => ({ ...current, ...changes }));

  const edit = (provider: KeyProvider, draft: string) =>
    publish((current) => ({
      ...current,
      drafts: { ...current.drafts, [provider]: draft },
      error: null,
    }));

  async function operate(
    provider: KeyProvider,
    operation: 'save' | 'remove',
    request: () => Promise<void>,
    onDone?: () => void,
  ): Promise<void> {
    change({ busy: { provider, operation }, error: null });
    try {
      await request();
      onDone?.();
      await withDeadline(
        onCredentialStateChanged,
        READ_TIMEOUT_MS,
        'The cloud service did not respond.',
      ).catch((failure: unknown) => {
        // Only logs the error, because the key itself was saved or removed successfully.
        console.warn('Failed to reload the list of saved API keys:', failure);
      });
      toast.success(`${keyFields[provider].label} API key ${operation}d.`);
    } catch (failure) {
      const message = getFailureMessage(failure, `Failed to ${operation} API key`);
      change({ error: { provider, message } });
    } finally {
      change({ busy: null });
    }
  }

  return {
    getSnapshot,
    subscribe,
    edit,
    toggleShown: (provider: KeyProvider) =>
      publish((current) => ({
        ...current,
        shown: { ...current.shown, [provider]: !current.shown[provider] },
      })),

    async save(provider: KeyProvider): Promise<void> {
      const { drafts, busy } = getSnapshot();
      const key = drafts[provider].trim();
      if (!key || busy) return;
      await operate(
        provider,
        'save',
        () => localKeys.saveApiKeys({ [keyFields[provider].request]: key }),
        () => {
          // Only clears the field if it still contains the saved key, because the user may have typed another one.
          if (getSnapshot().drafts[provider].trim() === key) edit(provider, '');
        },
      );
    },

    async remove(provider: KeyProvider): Promise<void> {
      if (getSnapshot().busy) return;
      await operate(provider, 'remove', () => localKeys.deleteApiKey(provider));
    },
  };
}

export type ApiKeys = ReturnType<typeof createApiKeyForm>;
