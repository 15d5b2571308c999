import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { CodexOAuthStore } from 'vostrel-sidecar-runtime/services/codex-oauth-store';
import { extractCodexPlanType } from 'vostrel-sidecar-runtime/services/codex-oauth-tokens';
import { isRecord } from '../../../../base/common/is-record';
import { hasText } from '../../../../base/common/non-empty-text';
import type { Environment } from '../../../../base/common/setting-names';
import type { CodexSignIn, MachineCredentialDetection } from '../../../shared/channels/credentials';
import { type CodexModelAccess, resolveCodexModelAccess } from './codex-models';
import { isExistingFile } from './detect-claude';

const NO_MODELS: Omit<CodexModelAccess, 'available_model_ids'> & { available_model_ids: null } = {
  available_model_ids: null,
  model_discovery_status: 'unknown',
  last_successful_model_discovery_at: null,
};

export const getCodexAuthPath = (env: Environment, homeFolder: string): string =>
  join(env.CODEX_HOME?.trim() || join(homeFolder, '.codex'), 'auth.json');

/** Returns the account's saved ChatGPT sign-in; null if there is none. */
export async function readSavedChatGptSignIn(accountId: string | null, env: Environment) {
  const folder = env.VOSTREL_CODEX_OAUTH_STORE_DIR?.trim();
  return accountId && folder ? new CodexOAuthStore(folder).read(accountId) : null;
}

function hasCredentials(auth: unknown): boolean {
  if (!isRecord(auth)) return false;
  const { tokens, OPENAI_API_KEY, openai_api_key, api_key } = auth;
  return (
    (isRecord(tokens) && hasText(tokens.access_token) && hasText(tokens.refresh_token)) ||
    [OPENAI_API_KEY, openai_api_key, api_key].some(hasText)
  );
}

export async function readCodexAuth(path: string): Promise<{ detected: boolean; valid: boolean }> {
  if (!(await isExistingFile(path))) return { detected: false, valid: false };
  const text = await readFile(path, 'utf8').catch(() => null);
  if (text === null) return { detected: false, valid: false };
  try {
    return { detected: true, valid: hasCredentials(JSON.parse(text)) };
  } catch {
    return { detected: true, valid: false };
  }
}

/** Detects Codex's own sign-in on this computer, and the ChatGPT account that the user has connected to Vostrel. */
export async function detectCodex(
  accountId: string | null,
  env: Environment,
  homeFolder: string,
  readSaved: () => Promise<MachineCredentialDetection | null>,
): Promise<CodexSignIn> {
  const path = getCodexAuthPath(env, homeFolder);
  const { detected, valid } = await readCodexAuth(path);
  const signIn = await readSavedChatGptSignIn(accountId, env);
  const models = signIn
    ? await resolveCodexModelAccess(signIn, extractCodexPlanType(signIn.access), env, readSaved)
    : NO_MODELS;
  let source = env.CODEX_HOME?.trim() ? 'CODEX_HOME' : 'default-path';
  let detail: string | null = null;
  if (valid) {
    detail = `Usable Codex credentials detected at ${path}.`;
  } else if (signIn) {
    source = 'oauth-store';
    detail = 'Connected Vostrel ChatGPT OAuth is available to the bundled Codex runtime.';
  } else if (detected) {
    detail = `Codex auth file at ${path} is incomplete.`;
  }
  return {
    provider: 'codex',
    detected,
    valid,
    subscription_connected: signIn !== null,
    discovery_account_id: signIn?.accountId ?? null,
    ...models,
    source,
    detail,
    checked_at: new Date().toISOString(),
  };
}
