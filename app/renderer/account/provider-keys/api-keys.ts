import { withDeadline } from '../../../../base/common/deadline';
import { toast } from '../../kit';
import { failureText } from '../../services/cloud/errors/failure-text';
import { localKeys } from '../../services/platform/local-keys';
import { createSnapshotStore } from '../../services/snapshot-store';
import { type KeyProvider, type KeysState, keyFields } from './key-rows';

/** The cloud service may be away: the next reading shows the change then. */
const READING_PATIENCE_MS = 3000;

const UNTOUCHED: KeysState = {
  drafts: { anthropic: '', openai: '' },
  shown: { anthropic: false, openai: false },
  busy: null,
  error: null,
};

/** The keys that the user types, saves and removes. A typed one is nowhere but here. */
export function createApiKeys(onCredentialStateChanged: () => Promise<unknown>) {
  const { getSnapshot, publish, subscribe } = createSnapshotStore(UNTOUCHED);
  const change = (changes: Partial<KeysState>) => publish((held) => ({ ...held, ...changes }));

  const edit = (provider: KeyProvider, draft: string) =>
    publish((held) => ({
      ...held,
      drafts: { ...held.drafts, [provider]: draft },
      error: null,
    }));

  async function operate(
    provider: KeyProvider,
    operation: 'save' | 'remove',
    ask: () => Promise<void>,
    onDone?: () => void,
  ): Promise<void> {
    change({ busy: { provider, operation }, error: null });
    try {
      await ask();
      onDone?.();
      await withDeadline(
        onCredentialStateChanged,
        READING_PATIENCE_MS,
        'The cloud service does not answer.',
      ).catch((failure: unknown) => {
        // The key is stored all the same.
        console.warn('The state of the credentials could not be read:', failure);
      });
      toast.success(`${keyFields[provider].label} API key ${operation}d.`);
    } catch (failure) {
      const message = failureText(failure, `Failed to ${operation} API key`);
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
      publish((held) => ({
        ...held,
        shown: { ...held.shown, [provider]: !held.shown[provider] },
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
          // Another one may have been typed meanwhile.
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

export type ApiKeys = ReturnType<typeof createApiKeys>;
