/*
 * Connects, checks and disconnects an account's OpenRouter key, and reports its state without the
 * key itself. A sign-in runs through PendingSignIns, which gets the callback server, the authorize
 * URL and the final step from here. That step exchanges the code, validates the key, checks its
 * credits and only then writes to the credential store. The store is the only place where the
 * result is kept, so each status is read from it anew.
 */
import { getAccountServiceUrl } from '../../../base/common/account-services';
import type { Environment } from '../../../base/common/setting-names';
import type { OpenRouterOAuthStatus, ProviderValidation } from '../../shared/channels/credentials';
import {
  OPENROUTER_CREDITS_REQUIRED,
  OPENROUTER_CREDITS_UNAVAILABLE,
} from '../../shared/user-messages';
import {
  createEmptyProviderCredentials,
  type LocalProviderCredentialSnapshot,
} from '../backend/credentials/credential-records';
import type { ProviderCredentialStore } from '../credentials/provider-credential-store';
import { PendingSignIns } from '../sign-in/pending-sign-ins';
import { createRandomToken, pkceChallenge } from '../sign-in/pkce';
import {
  buildOpenRouterAuthorizeUrl,
  exchangeOpenRouterCode,
  startOpenRouterOAuthCallbackServer,
} from './openrouter-oauth-protocol';

export interface OpenRouterOAuthOptions {
  store: ProviderCredentialStore;
  openUrl: (url: string) => Promise<void>;
  env: Environment;
  /** Returns whether the key has credits, or null if OpenRouter doesn't say. */
  discoverPaidAccess: (apiKey: string) => Promise<boolean | null>;
  validateCredential: (apiKey: string) => Promise<ProviderValidation>;
}

/** Returns what the window may know about the saved key. */
export function redactedOpenRouterOAuthStatus({
  credentials,
  metadata,
}: LocalProviderCredentialSnapshot): OpenRouterOAuthStatus {
  // Undefined if nothing has been saved for OpenRouter, in which case the three fields taken from
  // it become null. Whether a key is connected depends on the credentials alone, not on this
  // metadata.
  const saved = metadata.openrouter;
  return {
    connected: credentials.openrouter !== undefined,
    redactedLabel: saved?.redacted_label ?? null,
    validationStatus: saved?.validation_status ?? null,
    lastValidatedAt: saved?.last_validated_at ?? null,
    remoteRevocationSupported: false,
  };
}

export const NO_OPENROUTER_ACCOUNT = redactedOpenRouterOAuthStatus(
  createEmptyProviderCredentials(),
);

/**
 * Turns the result of a credit check into a message: true gives null, false gives the message that
 * credits are required, and null gives the one that they couldn't be determined.
 */
const creditsError = (paid: boolean | null): string | null => {
  if (paid) return null;
  return paid === null ? OPENROUTER_CREDITS_UNAVAILABLE : OPENROUTER_CREDITS_REQUIRED;
};

/** Connects the user's OpenRouter account, for which OpenRouter creates an API key. The account needs credits. */
export class OpenRouterOAuthService {
  private readonly signIns: PendingSignIns<OpenRouterOAuthStatus>;

  constructor(private readonly options: OpenRouterOAuthOptions) {
    this.signIns = new PendingSignIns('OpenRouter OAuth', options.openUrl);
  }

  async status(accountId: string): Promise<OpenRouterOAuthStatus> {
    return redactedOpenRouterOAuthStatus(await this.read(accountId));
  }

  /** Checks the credits again before returning the status, because the user may have added some. */
  async checkedStatus(accountId: string): Promise<OpenRouterOAuthStatus> {
    const saved = await this.read(accountId);
    const key = saved.credentials.openrouter?.api_key;
    // Without a key there is nothing to check, so discoverPaidAccess isn't called.
    if (!key) return redactedOpenRouterOAuthStatus(saved);
    const connectionError = creditsError(await this.options.discoverPaidAccess(key));
    // The user may disconnect or connect another key while the credit check runs. The saved state
    // is therefore read again, and the error is added only if the checked key is still the saved
    // one.
    const now = await this.read(accountId);
    const status = redactedOpenRouterOAuthStatus(now);
    const isSame = now.credentials.openrouter?.api_key === key;
    return isSame && connectionError ? { ...status, connectionError } : status;
  }

  async connect(accountId: string): Promise<OpenRouterOAuthStatus> {
    const site = getAccountServiceUrl('openRouterSite', this.options.env);
    return this.signIns.connect(accountId, () => {
      // Both tokens are created anew for each sign-in and live only in this closure. The path
      // token ties the callback to this attempt, and the verifier ties the code to it.
      const verifier = createRandomToken();
      const callbackPathToken = createRandomToken();
      return {
        listen: () => startOpenRouterOAuthCallbackServer(callbackPathToken),
        // The URL carries only the challenge derived from the verifier. The verifier itself is
        // first sent in the exchange.
        authorizeUrl: (redirectUri) =>
          buildOpenRouterAuthorizeUrl(site, redirectUri, pkceChallenge(verifier)),
        // The redirect URI isn't needed here, because the exchange request doesn't contain it.
        complete: async (code, _redirectUri, assertWanted) => {
          const apiKey = await exchangeOpenRouterCode(site, code, verifier);
          // The sign-in may have been given up during the exchange. assertWanted returns nothing,
          // so it can stop the steps that follow only by throwing.
          assertWanted();
          await this.save(accountId, apiKey, assertWanted);
          return this.status(accountId);
        },
      };
    });
  }

  async disconnect(accountId: string): Promise<OpenRouterOAuthStatus> {
    // Cancelling comes before the deletion. Otherwise a sign-in that completes while the deletion
    // runs could leave a new key behind.
    this.cancel(accountId);
    await this.options.store.deleteLocalProviderCredential(accountId, 'openrouter');
    return this.status(accountId);
  }

  /** Cancels a sign-in that is still waiting for the browser. */
  cancel = (accountId: string): void => this.signIns.cancel(accountId);

  /**
   * Saves the key only after it has passed the validation and the credit check. Both take time, so
   * assertWanted runs again after each of them, and the last call comes right before the write.
   */
  private async save(accountId: string, apiKey: string, assertWanted: () => void): Promise<void> {
    const { store, validateCredential, discoverPaidAccess } = this.options;
    const validation = await validateCredential(apiKey);
    assertWanted();
    if (!validation.is_valid) {
      throw new Error(validation.message || 'OpenRouter rejected the OAuth API key.');
    }
    // An unknown credit state also refuses the key here, whereas checkedStatus keeps a saved key
    // in that state and only reports the error.
    const error = creditsError(await discoverPaidAccess(apiKey));
    assertWanted();
    if (error) throw new Error(error);
    const { redacted_label, status, checked_at } = validation;
    await store.saveLocalProviderCredentials(
      accountId,
      { openrouter: apiKey },
      {
        openrouter: {
          redacted_label,
          validation_status: status,
          last_validated_at: checked_at,
          available_model_ids: null,
        },
      },
    );
  }

  private read = (accountId: string) =>
    this.options.store.readLocalProviderCredentialSnapshot(accountId);
}
