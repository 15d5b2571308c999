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
  /** Brings what is saved now to the agent runtime, when there is one. */
  refreshRuntimeCredentials: () => Promise<void>;
}

/** The window's way to the saved API keys, which never lead back to it. */
export function setupApiKeyIpc(
  channels: ChannelRegistry,
  { getAccessToken, store, sessionCredentials, refreshRuntimeCredentials }: ApiKeyIpcOptions,
): Unsubscribe {
  const requireAccount = () => {
    const accountId = resolveAccountId(getAccessToken());
    if (!accountId) throw new Error('Authentication required');
    return accountId;
  };
  const cleanUps = new CleanUps();
  cleanUps.add(
    channels.handle(credentialChannels.saveApiKeys, async (_sender, keys, validations) => {
      const accountId = requireAccount();
      const updates = { anthropic: keys?.anthropic_api_key, openai: keys?.openai_api_key };
      await store.saveLocalProviderCredentials(accountId, updates, { ...validations });
      await sessionCredentials.reload(accountId);
      await refreshRuntimeCredentials();
      return { success: true };
    }),
    channels.handle(credentialChannels.deleteApiKey, async (_sender, name) => {
      const provider = PROVIDERS.find((known) => known === name);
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
