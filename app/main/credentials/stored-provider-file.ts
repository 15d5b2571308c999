import { z } from 'zod';
import type { ProviderId } from '../../shared/channels/credentials';

export const PROVIDERS: readonly ProviderId[] = ['anthropic', 'openai', 'google', 'openrouter'];

const time = z.string().nullable().catch(null);

const storedProvider = z.looseObject({
  /** The encrypted key. It is stored together with its label and status, so that they always match. */
  sealed_api_key: z.string().optional().catch(undefined),
  /** The unencrypted key, as earlier versions stored it. The next write encrypts it. */
  api_key: z.string().optional().catch(undefined),
  redacted_label: z.string().catch(''),
  validation_status: z.enum(['unverified', 'valid', 'invalid']).catch('unverified'),
  last_validated_at: time,
  available_model_ids: z.array(z.string()).nullable().catch(null),
  updated_at: time,
});

const eachProvider = <Schema extends z.ZodType>(schema: Schema) => {
  const entry = schema.optional().catch(undefined);
  return z.object({ anthropic: entry, openai: entry, google: entry, openrouter: entry });
};

const storedFile = z.object({ version: z.literal(2), providers: eachProvider(storedProvider) });

const firstVersion = z.object({
  providers: eachProvider(
    storedProvider.omit({ sealed_api_key: true, api_key: true }).extend({
      encryption: z.string().catch(''),
      api_key_blob: z.string().catch(''),
    }),
  ),
});

export type StoredProvider = z.output<typeof storedProvider>;

export interface StoredProviderFile {
  version: 2;
  providers: Partial<Record<ProviderId, StoredProvider>>;
}

/** Converts a file of version 1. Only its unencrypted keys can be read. The user has to enter all others again. */
export function migrateStoredProviderFile(stored: unknown): StoredProviderFile {
  const file: StoredProviderFile = { version: 2, providers: {} };
  const { data } = firstVersion.safeParse(stored);
  for (const provider of PROVIDERS) {
    const entry = data?.providers[provider];
    if (!entry) continue;
    const key = entry.encryption === 'plain' ? entry.api_key_blob.trim() : '';
    file.providers[provider] = {
      ...(key && { api_key: key }),
      redacted_label: entry.redacted_label,
      validation_status: key ? entry.validation_status : 'invalid',
      last_validated_at: entry.last_validated_at,
      available_model_ids: null,
      updated_at: entry.updated_at,
    };
  }
  return file;
}

/**
 * Parses the file with the saved keys. Treats a damaged file as empty. `wasInOldFormat` is true for a file of version
 * 1.
 */
export function parseSavedApiKeyFile(fileContent: string): {
  file: StoredProviderFile;
  wasInOldFormat: boolean;
} {
  let content: unknown = null;
  try {
    content = JSON.parse(fileContent);
  } catch {}
  const current = storedFile.safeParse(content);
  if (current.success) return { file: current.data, wasInOldFormat: false };
  return {
    file: migrateStoredProviderFile(content),
    wasInOldFormat: firstVersion.safeParse(content).success,
  };
}

/** Returns a shortened form of the key that can be shown to the user. */
export function redactSecret(secret: string): string {
  const key = secret.trim();
  return key.length <= 8 ? '********' : `${key.slice(0, 4)}...${key.slice(-4)}`;
}
