/*
 * Checks the texts and buttons that `chatGptRow` and `openRouterRow` give for sign-in states, from
 * a status that is still null to an account with an error. Each case builds its input with `state`
 * and compares the result through `toMatchObject`, so the fields it doesn't name are left open.
 */
import { expect, it } from 'vitest';
import type { CodexOAuthStatus, OpenRouterOAuthStatus } from '../../../shared/channels/credentials';
import type { SignInState } from './provider-sign-in';
import {
  chatGptRow,
  NO_CHATGPT_ACCOUNT,
  NO_OPENROUTER_ACCOUNT,
  openRouterRow,
  type SignInRowView,
} from './sign-in-rows';

/**
 * Gives an idle state without an error, in which a case replaces what it needs. `changes` comes
 * last and so wins: `{ busy: 'connect' }` keeps the null status but makes the state busy.
 */
const state = <Status>(
  status: Status | null,
  changes: Partial<SignInState<Status>> = {},
): SignInState<Status> => ({
  number: 0,
  busy: null,
  error: null,
  isUnavailable: false,
  status,
  ...changes,
});

const plus = { ...NO_CHATGPT_ACCOUNT, connected: true, accountLabel: 'ChatGPT account •••7890' };
/**
 * Keeps `connected: true` from `plus`, so its case covers an account that is connected and has an
 * error at once. “Disconnect” must remain next to the remedy.
 */
const free = { ...plus, planType: 'free', connectionError: 'Upgrade your plan.' };
/**
 * Expected as `detail` while the status is null, and as `note` if an account is connected. Both
 * cases expect “Retry”.
 */
const AWAY = 'Connection status is temporarily unavailable.';

it.each<[string, SignInState<CodexOAuthStatus>, Partial<SignInRowView>]>([
  [
    'first',
    state<CodexOAuthStatus>(null),
    { detail: 'Checking connection status…', action: undefined },
  ],
  [
    'unknown',
    state<CodexOAuthStatus>(null, { isUnavailable: true }),
    { detail: AWAY, action: 'Retry' },
  ],
  [
    'connecting before anything is known',
    state<CodexOAuthStatus>(null, { busy: 'connect' }),
    { detail: expect.stringContaining('Use your ChatGPT account'), action: 'Cancel', isBusy: true },
  ],
  ['not connected', state(NO_CHATGPT_ACCOUNT), { action: 'Connect', note: undefined }],
  [
    'connected',
    state({ ...plus, planType: 'plus' }),
    {
      detail: 'Vostrel is connected to ChatGPT account •••7890. Plus plan.',
      action: 'Disconnect',
    },
  ],
  [
    'connected without a name',
    state({ ...plus, accountLabel: null }),
    { detail: 'Vostrel is connected to your ChatGPT account.' },
  ],
  [
    'connected, and not readable now',
    state(plus, { isUnavailable: true }),
    { note: AWAY, action: 'Retry' },
  ],
  [
    'of no use',
    state(free),
    {
      detail: 'Saved connection needs attention.',
      error: 'Upgrade your plan.',
      remedy: 'Connect paid plan',
      action: 'Disconnect',
    },
  ],
  ['being disconnected', state(plus, { busy: 'disconnect' }), { action: 'Disconnect' }],
])('ChatGPT: %s', (_case, shown, expected) => expect(chatGptRow(shown)).toMatchObject(expected));

const key: OpenRouterOAuthStatus = {
  ...NO_OPENROUTER_ACCOUNT,
  connected: true,
  validationStatus: 'valid',
  redactedLabel: 'sk-…1234',
};

// The third column is only a part of `detail`, but its punctuation counts: “account.” can't match
// a text that continues with “: sk-…1234”.
it.each<[string, SignInState<OpenRouterOAuthStatus>, string, SignInRowView['action']]>([
  [
    'unknown',
    state<OpenRouterOAuthStatus>(null),
    'Use your OpenRouter account with Vostrel.',
    'Connect',
  ],
  ['connected', state(key), 'your OpenRouter account: sk-…1234.', 'Disconnect'],
  [
    'without a name',
    state({ ...key, redactedLabel: null }),
    'your OpenRouter account.',
    'Disconnect',
  ],
  ['refused', state({ ...key, validationStatus: 'invalid' }), 'needs attention', 'Disconnect'],
  ['without credits', state({ ...key, connectionError: 'Pay.' }), 'needs attention', 'Disconnect'],
  [
    'unchecked',
    state({ ...key, validationStatus: 'unverified' }),
    'has not been checked yet',
    'Disconnect',
  ],
  ['being checked', state(key, { busy: 'recheck' }), 'connected', 'Cancel'],
])('OpenRouter: %s', (_case, shown, detail, action) => {
  expect(openRouterRow(shown)).toMatchObject({ detail: expect.stringContaining(detail), action });
});
