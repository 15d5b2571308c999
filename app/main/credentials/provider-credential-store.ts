import { isDeepStrictEqual } from 'node:util';
import { KeyedQueue } from '../../../base/common/keyed-queue';
import { getErrorMessage } from '../../../base/common/message-of';
import { getTextOrNull, hasText } from '../../../base/common/non-empty-text';
import { readFileIfPresent } from '../../../base/node/private-file';
import { writeAndVerifyFile } from '../../../base/node/verified-file';
import type { KeyValidation, ProviderId } from '../../shared/channels/credentials';
import {
  createEmptyProviderCredentials,
  type LocalProviderCredentialSnapshot,
} from '../backend/credentials/credential-records';
import type { AccountPaths } from './account-paths';
import type { SealedSecrets } from './sealed-secrets';
import {
  PROVIDERS,
  parseSavedApiKeyFile,
  redactSecret,
  type StoredProvider,
  type StoredProviderFile,
} from './stored-provider-file';

export type ProviderKeys = Partial<Record<ProviderId, string>>;
export type KeyValidations = Partial<Record<ProviderId, Partial<KeyValidation>>>;

export interface ProviderCredentialStore {
  readLocalProviderCredentialSnapshot(accountId: string): Promise<LocalProviderCredentialSnapshot>;
  /** Saves the given keys. Providers without a new key keep their current one. */
  saveLocalProviderCredentials(
    accountId: string,
    updates: ProviderKeys,
    validations?: KeyValidations,
  ): Promise<void>;
  /** Saves which models can be used with a key. Does nothing if the key has been replaced or deleted. */
  saveAvailableModels(
    accountId: string,
    provider: ProviderId,
    apiKey: string,
    modelIds: string[] | null,
  ): Promise<void>;
  deleteLocalProviderCredential(accountId: string, provider: ProviderId): Promise<void>;
}

function createEntry(key: string, validation: Partial<KeyValidation>, now: string): StoredProvider {
  const { validation_status = 'unverified', last_validated_at, redacted_label } = validation;
  return {
    api_key: key,
    redacted_label: getTextOrNull(redacted_label) ?? redactSecret(key),
    validation_status,
    last_validated_at: last_validated_at ?? (validation_status === 'unverified' ? null : now),
    available_model_ids: validation.available_model_ids ?? null,
    updated_at: now,
  };
}

/** Creates the store for each account's API keys and the results of their validation. */
export function createProviderCredentialStore(
  accountPaths: Pick<AccountPaths, 'providerCredentialPath'>,
  secrets: SealedSecrets,
): ProviderCredentialStore {
  const accounts = new KeyedQueue();

  const write = async (accountId: string, { providers }: StoredProviderFile) => {
    const sealed: StoredProviderFile = { version: 2, providers: {} };
    for (const provider of PROVIDERS) {
      const entry = providers[provider];
      if (!entry) continue;
      const { api_key, ...rest } = entry;
      sealed.providers[provider] = hasText(api_key)
        ? { ...rest, sealed_api_key: await secrets.seal(api_key.trim()) }
        : rest;
    }
    const path = await accountPaths.providerCredentialPath(accountId);
    await writeAndVerifyFile(path, JSON.stringify(sealed, null, 2));
  };

  const read = async (accountId: string): Promise<StoredProviderFile> => {
    const text = await readFileIfPresent(await accountPaths.providerCredentialPath(accountId));
    const { file, wasInOldFormat } = parseSavedApiKeyFile(text ?? '');
    if (wasInOldFormat) {
      await write(accountId, file).catch((error) => {
        console.warn(
          '[credentials] failed to persist migrated provider credentials',
          getErrorMessage(error),
        );
      });
    }
    return file;
  };

  const readKey = async ({ api_key, sealed_api_key }: StoredProvider) =>
    (hasText(api_key) ? api_key : sealed_api_key && (await secrets.open(sealed_api_key)))?.trim();

  return {
    readLocalProviderCredentialSnapshot: (accountId) =>
      accounts.run(accountId, async () => {
        const { providers } = await read(accountId);
        const snapshot = createEmptyProviderCredentials();
        for (const provider of PROVIDERS) {
          const entry = providers[provider];
          if (!entry) continue;
          const key = await readKey(entry);
          snapshot.metadata[provider] = {
            redacted_label: entry.redacted_label,
            validation_status: key ? entry.validation_status : 'invalid',
            last_validated_at: entry.last_validated_at,
            available_model_ids: entry.available_model_ids,
            updated_at: entry.updated_at,
          };
          if (key) snapshot.credentials[provider] = { api_key: key };
        }
        return snapshot;
      }),

    saveLocalProviderCredentials: (accountId, updates, validations = {}) =>
      accounts.run(accountId, async () => {
        const file = await read(accountId);
        const now = new Date().toISOString();
        for (const provider of PROVIDERS) {
          const key = updates[provider];
          if (!hasText(key)) continue;
          file.providers[provider] = createEntry(key.trim(), validations[provider] ?? {}, now);
        }
        await write(accountId, file);
      }),

    saveAvailableModels: (accountId, provider, apiKey, modelIds) =>
      accounts.run(accountId, async () => {
        const file = await read(accountId);
        const entry = file.providers[provider];
        if (!entry || isDeepStrictEqual(entry.available_model_ids, modelIds)) return;
        if ((await readKey(entry)) !== apiKey) return;
        entry.available_model_ids = modelIds;
        await write(accountId, file);
      }),

    deleteLocalProviderCredential: (accountId, provider) =>
      accounts.run(accountId, async () => {
        const file = await read(accountId);
        delete file.providers[provider];
        await write(accountId, file);
      }),
  };
}
