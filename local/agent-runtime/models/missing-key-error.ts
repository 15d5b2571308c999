import type { TurnError } from '../../runtime-link';
import { isProvider, PROVIDERS } from './providers';

type Fields = Record<string, unknown>;

/** What the desktop found on this computer that pays for a provider's models, but not for this runtime. */
function signIn(provider: string, machineState: Fields): string | null {
  const { codex, claude } = machineState as Record<string, Fields | undefined>;
  if (provider === 'openai' && codex?.valid) return 'Codex';
  if (provider === 'anthropic' && claude?.valid) return 'Claude Code';
  return null;
}

/** The window shows the card of a missing key, which leads to the settings. */
export function createMissingApiKeyError(provider: string, machineState: Fields): TurnError {
  const label = isProvider(provider) ? PROVIDERS[provider].label : provider;
  const other = signIn(provider, machineState);
  return {
    code: 'provider_credentials_missing',
    message: [
      `Missing ${label} API key.`,
      other ? `The built-in agent cannot use the sign-in of ${other} on this computer.` : '',
      'To connect one, open Settings, then Billing, and choose “Connect your AI”. The model “Rehearsal” needs none.',
    ]
      .filter(Boolean)
      .join(' '),
    retryable: true,
  };
}
