/*
 * Checks which texts and button the ChatGPT and OpenRouter rows get for a given sign-in state. Two
 * tables of cases feed the view functions directly, without rendering a row. `state` completes
 * each input from a status and a few changes, and the accounts are spread from the exported empty
 * ones. Results are compared with `toMatchObject`, so a field that a case doesn't name is not
 * checked.
 */
import { expect, it } from 'vitest';
import type { CodexOAuthStatus, OpenRouterOAuthStatus } from '../../../shared/channels/credentials';
import type { SignInState } from './provider-sign-in';
import {
  createChatGptRowView,
  createOpenRouterRowView,
  NO_CHATGPT_ACCOUNT,
  NO_OPENROUTER_ACCOUNT,
  type SignInRowView,
} from './sign-in-row-views';

/**
 * Builds an idle state without an error. `changes` is spread last, so it wins over the defaults. A
 * null status stands for one that hasn't been loaded.
 */
const state = <Status>(
  status: Status | null,
  changes: Partial<SignInState<Status>> = {},
): SignInState<Status> => ({
  number: 0,
  busy: null,
  error: null,
  hasStatusRequestFailed: false,
  status,
  ...changes,
});

/**
 * `planType` stays null here, which leaves out the sentence about the plan. The case that expects
 * “Plus plan.” adds `planType: 'plus'`.
 */
const plus = { ...NO_CHATGPT_ACCOUNT, connected: true, accountLabel: 'ChatGPT account •••7890' };
/**
 * The error alone leads to the text and the remedy: `chatGptText` returns before it looks at the
 * plan.
 */
const free = { ...plus, planType: 'free', connectionError: 'Upgrade your plan.' };
/**
 * Expected as `detail` if no account is connected, but as `note` below the account if one is.
 */
const AWAY = 'Connection status is temporarily unavailable.';

// `undefined` is a real expectation here: the row must have no button while the status is being
// checked. Once connecting has started, a null status no longer counts as being checked, so the
// row offers “Cancel”.
it.each<[string, SignInState<CodexOAuthStatus>, Partial<SignInRowView>]>([
  [
    'not loaded yet',
    state<CodexOAuthStatus>(null),
    { detail: 'Checking connection status…', action: undefined },
  ],
  [
    'unavailable',
    state<CodexOAuthStatus>(null, { hasStatusRequestFailed: true }),
    { detail: AWAY, action: 'Retry' },
  ],
  [
    'being connected, before it has been loaded',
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
    'connected, without an account name',
    state({ ...plus, accountLabel: null }),
    { detail: 'Vostrel is connected to your ChatGPT account.' },
  ],
  [
    'connected, but temporarily unavailable',
    state(plus, { hasStatusRequestFailed: true }),
    { note: AWAY, action: 'Retry' },
  ],
  [
    'connected, with a plan that can’t be used',
    state(free),
    {
      detail: 'Saved connection needs attention.',
      error: 'Upgrade your plan.',
      remedy: 'Connect paid plan',
      action: 'Disconnect',
    },
  ],
  ['being disconnected', state(plus, { busy: 'disconnect' }), { action: 'Disconnect' }],
])('describes a ChatGPT account whose status is: %s', (_case, shown, expected) =>
  expect(createChatGptRowView(shown)).toMatchObject(expected),
);

const key: OpenRouterOAuthStatus = {
  ...NO_OPENROUTER_ACCOUNT,
  connected: true,
  validationStatus: 'valid',
  redactedLabel: 'sk-…1234',
};

// The third column is only a part of `detail`. Its full stop matters in the case without a label,
// because a label would put a colon there. Unlike the ChatGPT row, this one offers “Connect” even
// before the status is loaded.
it.each<[string, SignInState<OpenRouterOAuthStatus>, string, SignInRowView['action']]>([
  [
    'not loaded yet',
    state<OpenRouterOAuthStatus>(null),
    'Use your OpenRouter account with Vostrel.',
    'Connect',
  ],
  ['connected', state(key), 'your OpenRouter account: sk-…1234.', 'Disconnect'],
  [
    'connected, without a label',
    state({ ...key, redactedLabel: null }),
    'your OpenRouter account.',
    'Disconnect',
  ],
  [
    'connected, with an invalid key',
    state({ ...key, validationStatus: 'invalid' }),
    'needs attention',
    'Disconnect',
  ],
  [
    'connected, without credits',
    state({ ...key, connectionError: 'Pay.' }),
    'needs attention',
    'Disconnect',
  ],
  [
    'connected, with a key that was not checked',
    state({ ...key, validationStatus: 'unverified' }),
    'has not been checked yet',
    'Disconnect',
  ],
  ['being checked', state(key, { busy: 'recheck' }), 'connected', 'Cancel'],
])('describes an OpenRouter account whose status is: %s', (_case, shown, detail, action) => {
  expect(createOpenRouterRowView(shown)).toMatchObject({
    detail: expect.stringContaining(detail),
    action,
  });
});
