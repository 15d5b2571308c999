import type { ServiceRecord } from '../ipc-result';
import { request } from './channel';

const providerSignIn = (name: 'codex' | 'openrouter') => ({
  status: request<[], ServiceRecord>(`credentials:${name}-oauth-status`, 0),
  connect: request<[], ServiceRecord>(`credentials:${name}-oauth-connect`, 0),
  disconnect: request<[], ServiceRecord>(`credentials:${name}-oauth-disconnect`, 0),
});

export const credentialChannels = {
  validateProvider: request<
    [request: { provider: string; apiKey?: string; useSaved?: boolean }],
    ServiceRecord
  >('credentials:validate-provider', 1),
  saveApiKeys: request<[keys: ServiceRecord, validations: ServiceRecord], { success: true }>(
    'credentials:save-api-keys',
    2,
  ),
  deleteApiKey: request<[provider: string], { success: true }>('credentials:delete-api-key', 1),
  detectMachine: request<[force: boolean], ServiceRecord>('credentials:detect-machine', 1),
  recheckMachine: request<[], ServiceRecord>('credentials:recheck-machine', 0),
  codexOAuth: providerSignIn('codex'),
  openRouterOAuth: providerSignIn('openrouter'),
};
