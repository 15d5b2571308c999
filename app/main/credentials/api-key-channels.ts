/*
 * Connects two requests of the window, saving and deleting API keys, to the credential store. Both
 * follow the same path: find the signed-in account, change the stored file, reload the session's
 * credentials, then refresh the agent runtime. The steps run in this order because each later one
 * passes on what the earlier one changed. The returned function ends the handling of both
 * requests.
 */
import { CleanUps } from '../../../base/common/clean-ups';
import { resolveAccountId } from '../../shared/access-token';
import { credentialChannels } from '../../shared/channels/credentials';
import type { ChannelRegistry, Unsubscribe } from '../../shell';
import type { ProviderCredentialStore } from './provider-credential-store';
import type { SessionCredentials } from './session-credentials';
import { PROVIDERS } from './stored-provider-file';

export interface ApiKeyIpcOptions {
  getAccessToken: () => string | null;
  store: Pick<
    ProviderCredentialStore,
    'saveLocalProviderCredentials' | 'deleteLocalProviderCredential'
  >;
  sessionCredentials: Pick<SessionCredentials, 'reload'>;
  /** Delivers the saved keys to the agent runtime, if it is running. */
  refreshRuntimeCredentials: () => Promise<void>;
}

/** Handles the window's requests to save and delete API keys. The window can't read saved keys. */
export function setupApiKeyIpc(
  channels: ChannelRegistry,
  { getAccessToken, store, sessionCredentials, refreshRuntimeCredentials }: ApiKeyIpcOptions,
): Unsubscribe {
  // Reads the token at each request, so that a key is saved for the account that is signed in at
  // that moment, not the one at setup.
  const requireAccount = () => {
    const accountId = resolveAccountId(getAccessToken());
    if (!accountId) throw new Error('Authentication required');
    return accountId;
  };
  const cleanUps = new CleanUps();
  cleanUps.add(
    channels.handle(credentialChannels.saveApiKeys, async (_sender, keys, validations) => {
      const accountId = requireAccount();
      // Translates the window's field names to provider names. A request without keys gives two
      // undefined values.
      const updates = { anthropic: keys?.anthropic_api_key, openai: keys?.openai_api_key };
      await store.saveLocalProviderCredentials(accountId, updates, { ...validations });
      await sessionCredentials.reload(accountId);
      await refreshRuntimeCredentials();
      return { success: true };
    }),
    channels.handle(credentialChannels.deleteApiKey, async (_sender, name) => {
      // The name comes from the window and may be anything. Only an exact match with a known
      // provider goes on, and the check happens before anything is deleted.
      const provider = PROVIDERS.find((candidate) => candidate === name);
      if (!provider) throw new Error('Unsupported provider');
      const accountId = requireAccount();
      await store.deleteLocalProviderCredential(accountId, provider);
      await sessionCredentials.reload(accountId);
      await refreshRuntimeCredentials();
      return { success: true };
    }),
  );
  return cleanUps.run;
}
