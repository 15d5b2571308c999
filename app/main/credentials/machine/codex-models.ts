import type { CodexOAuthCredential } from 'vostrel-sidecar-runtime/services/codex-oauth-store';
import { getAccountServiceUrl } from '../../../../base/common/account-services';
import { isRecord } from '../../../../base/common/is-record';
import { hasText } from '../../../../base/common/non-empty-text';
import type { Environment } from '../../../../base/common/setting-names';
import type {
  CodexModelDiscoveryStatus,
  MachineCredentialDetection,
} from '../../../shared/channels/credentials';
import { isFreePlan } from '../../codex-oauth/codex-oauth-protocol';
import { isRecent } from './reuse-detection';

/** The version of Codex that this build uses. */
const CODEX_CATALOG_CLIENT_VERSION = '0.164.0';
const CATALOG_TIMEOUT_MS = 5000;
const CODEX_MODEL_DISCOVERY_CACHE_TTL_MS = 300_000;

export interface CodexModelDiscovery {
  status: 'success' | 'empty' | 'failed';
  modelIds: string[];
}

export interface CodexModelAccess {
  available_model_ids: string[];
  model_discovery_status: CodexModelDiscoveryStatus;
  last_successful_model_discovery_at: string | null;
}

/** Returns the IDs of the models; null if any part of the response is malformed. */
export function codexModelIdsFromValidResponse(response: unknown): string[] | null {
  if (!isRecord(response) || !Array.isArray(response.models)) return null;
  const ids = response.models.map((model: unknown) =>
    isRecord(model) ? [model.slug, model.model, model.id].find(hasText)?.trim() : undefined,
  );
  return ids.every((id) => id !== undefined) ? ids : null;
}

/** Asks ChatGPT which models the user's account may use. */
export async function discoverCodexModelIds(
  { access, accountId }: CodexOAuthCredential,
  env: Environment,
): Promise<CodexModelDiscovery> {
  const failed: CodexModelDiscovery = { status: 'failed', modelIds: [] };
  const url = `${getAccountServiceUrl('chatGptUrl', env)}/backend-api/codex/models?client_version=${CODEX_CATALOG_CLIENT_VERSION}`;
  try {
    const response = await fetch(url, {
      headers: {
        Authorization: `Bearer ${access}`,
        'ChatGPT-Account-ID': accountId,
        'User-Agent': 'vostrel-desktop',
      },
      signal: AbortSignal.timeout(CATALOG_TIMEOUT_MS),
    });
    const modelIds = response.ok ? codexModelIdsFromValidResponse(await response.json()) : null;
    if (!modelIds) return failed;
    return { status: modelIds.length > 0 ? 'success' : 'empty', modelIds };
  } catch {
    return failed;
  }
}

/** Returns the models from the last successful request, if it is recent and was for the same ChatGPT account. */
function getSavedAccess(
  saved: MachineCredentialDetection | null,
  accountId: string,
  now: number,
): CodexModelAccess | null {
  const codex = saved?.codex;
  if (!codex?.subscription_connected || codex.discovery_account_id !== accountId) return null;
  const { available_model_ids, model_discovery_status: status, checked_at } = codex;
  if (status !== 'success' && status !== 'cached') return null;
  if (!available_model_ids?.length) return null;
  let lastSuccessAt = codex.last_successful_model_discovery_at ?? null;
  // Older records don't contain the time of the last success. If their last request succeeded, uses `checked_at`
  // instead.
  if (status === 'success') lastSuccessAt ??= checked_at;
  if (!isRecent(lastSuccessAt, CODEX_MODEL_DISCOVERY_CACHE_TTL_MS, now)) return null;
  return {
    available_model_ids,
    model_discovery_status: 'cached',
    last_successful_model_discovery_at: lastSuccessAt,
  };
}

/** Returns the Codex models that the user's account may use. If the request fails, a recent result is used instead. */
export async function resolveCodexModelAccess(
  signIn: CodexOAuthCredential,
  planType: string | null,
  env: Environment,
  readSaved: () => Promise<MachineCredentialDetection | null>,
): Promise<CodexModelAccess> {
  if (isFreePlan(planType)) {
    return {
      available_model_ids: [],
      model_discovery_status: 'success',
      last_successful_model_discovery_at: null,
    };
  }
  const { status, modelIds } = await discoverCodexModelIds(signIn, env);
  const now = Date.now();
  const savedAccess =
    status === 'failed' ? getSavedAccess(await readSaved(), signIn.accountId, now) : null;
  const access: CodexModelAccess = savedAccess ?? {
    available_model_ids: modelIds,
    model_discovery_status: status,
    last_successful_model_discovery_at: status === 'success' ? new Date(now).toISOString() : null,
  };
  console.info('[model-access] codex model discovery resolved', {
    status: access.model_discovery_status,
    probe_status: status,
    discovered_count: modelIds.length,
    effective_count: access.available_model_ids.length,
    plan_type: planType,
  });
  return access;
}
