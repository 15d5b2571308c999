import type { TurnError } from '../../runtime-link';
import { isProviderName, PROVIDERS } from './providers';

type Fields = Record<string, unknown>;

/**
 * Returns the name of another coding agent on this computer that is signed in to the provider, or null. With this name,
 * the error message can explain that the other agent's sign-in can't be used here.
 */
function findOtherSignIn(provider: string, detectedSignIns: Fields): string | null {
  const { codex, claude } = detectedSignIns as Record<string, Fields | undefined>;
  if (provider === 'openai' && codex?.valid) return 'Codex';
  if (provider === 'anthropic' && claude?.valid) return 'Claude Code';
  return null;
}

/** Returns the error for a missing API key. The window displays it with a link to the settings. */
export function createMissingApiKeyError(provider: string, detectedSignIns: Fields): TurnError {
  const label = isProviderName(provider) ? PROVIDERS[provider].label : provider;
  const signedInAgent = findOtherSignIn(provider, detectedSignIns);
  return {
    code: 'provider_credentials_missing',
    message: [
      `Missing ${label} API key.`,
      signedInAgent
        ? `You are signed in to ${signedInAgent} on this computer, but Vostrel cannot use this sign-in.`
        : '',
      'To add a key, open Settings > Billing and click “Connect your AI”. To try Vostrel without a key, choose the model “Rehearsal (no AI)”.',
    ]
      .filter(Boolean)
      .join(' '),
    retryable: true,
  };
}
