/*
 * Has the agent runtime check a provider's API key and converts the answer to the snake_case form
 * of the credentials channel.
 */
import { getTextOrNull } from '../../../base/common/non-empty-text';
import type {
  ProviderId,
  ProviderValidation,
  ValidationStatus,
} from '../../shared/channels/credentials';
import type { Backend } from './backend';
import { getReadySidecarClient } from './ready-sidecar-client';

/** Checks whether an API key is valid, by having the agent runtime ask the provider. */
export async function validateProviderKey(
  backend: Backend | null,
  provider: ProviderId,
  apiKey: string,
  reason = 'validate-provider',
): Promise<ProviderValidation> {
  // Throws if the runtime doesn't become ready, so that case yields no validation result at all.
  const client = await getReadySidecarClient(backend, reason, { waitsForStart: true });
  const validation = await client.validateProviderCredential(provider, apiKey);
  // Any status other than these two is reported as "unverified", while `is_valid` is passed on as
  // received.
  const isKnown = validation.status === 'valid' || validation.status === 'invalid';
  return {
    provider,
    status: isKnown ? (validation.status as ValidationStatus) : 'unverified',
    is_valid: validation.isValid,
    message: validation.message,
    redacted_label: getTextOrNull(validation.redactedLabel),
    checked_at: getTextOrNull(validation.checkedAt),
  };
}
