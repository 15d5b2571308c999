/*
 * Checks what composerGate decides about sending, the notice and the reason for a disabled
 * composer. Each case starts from facts in which nothing stands in the way and changes just what
 * it is about. The table runs through one shared test body, which compares the flag exactly and
 * the two texts by pattern.
 */
import { expect, it } from 'vitest';
import type { ChatRuntimeAccess, RuntimeBanner } from '../conversation/runtime/chat-runtime-access';
import { composerGate, type GateFacts } from './composer-gate';

const banner = (message: string): RuntimeBanner => ({
  message,
  tone: 'warning',
  dismissible: false,
  loading: false,
});

/**
 * The state in which access blocks nothing. A case overrides single fields of it through facts.
 */
const ACCESS: ChatRuntimeAccess = {
  isOffline: false,
  composerDisabled: false,
  sendBlocked: false,
  turnHostUnavailable: false,
  turnConnectionInterrupted: false,
  blockingReadinessStatus: null,
  localReadinessStatus: null,
  localReadinessIsTransientReconnect: false,
};

/**
 * Merges access and credits field by field, so { canEnable: true } keeps the other credit
 * defaults; the remaining facts are replaced whole. The runtime can't be overridden and is a cast
 * stub, so a gate that reads further fields of it would get undefined here.
 */
const facts = ({
  access,
  credits,
  ...changes
}: Partial<Omit<GateFacts, 'access' | 'credits' | 'runtime'>> & {
  access?: Partial<ChatRuntimeAccess>;
  credits?: Partial<GateFacts['credits']>;
} = {}): GateFacts => ({
  access: { ...ACCESS, ...access },
  runtime: {
    runtimeAvailability: { composerMessage: 'Offline' },
    isRuntimeTransitioning: false,
  } as GateFacts['runtime'],
  arePreferencesResolved: true,
  isLoadingConversation: false,
  isModelUnavailable: false,
  isBalanceUnconfirmed: false,
  isWalletOn: false,
  credits: {
    isLoading: false,
    isRefreshing: false,
    refresh: () => {},
    canEnable: false,
    includedUsageNotice: null,
    ...credits,
  },
  ...changes,
});

/**
 * The two banners have different messages, so a pattern shows which of them came through.
 */
const blocking = banner('The host is away');
const local = banner('Reconnecting');

// Leaving out notice or reason is itself an expectation: that text must be empty. The patterns
// anchored with ^ also check precedence. In the case with both an absent host and an unavailable
// model, a text starting with the API key advice would fail.
it.each<[string, GateFacts, { isSendBlocked: boolean; notice?: RegExp; reason?: RegExp }]>([
  ['a chat that is ready', facts(), { isSendBlocked: false }],
  [
    'settings that are on their way',
    facts({ arePreferencesResolved: false }),
    { isSendBlocked: true, reason: /^Loading your chat settings/ },
  ],
  [
    'a host that is away before a model that nobody pays for',
    facts({
      access: { blockingReadinessStatus: blocking, sendBlocked: true },
      isModelUnavailable: true,
    }),
    { isSendBlocked: true, notice: /^The host is away/, reason: /^The host is away/ },
  ],
  [
    'a model without a key',
    facts({ isModelUnavailable: true }),
    { isSendBlocked: true, notice: /for this model\.$/, reason: /^Connect an API key/ },
  ],
  [
    'a model that credits would pay for',
    facts({ isModelUnavailable: true, credits: { canEnable: true } }),
    { isSendBlocked: true, notice: /or enable credits/, reason: /or enable credits/ },
  ],
  [
    'a plan whose allowance is used up',
    facts({ isModelUnavailable: true, credits: { includedUsageNotice: { message: 'Used up' } } }),
    { isSendBlocked: true, notice: /^Used up/, reason: /^Used up/ },
  ],
  [
    'a balance that is being read: no notice yet',
    facts({ isBalanceUnconfirmed: true, credits: { isLoading: true } }),
    { isSendBlocked: true, reason: /^Checking your credit balance/ },
  ],
  [
    'a balance that nobody could tell',
    facts({ isBalanceUnconfirmed: true, isWalletOn: true }),
    { isSendBlocked: true, notice: /temporarily unavailable/, reason: /temporarily unavailable/ },
  ],
  [
    'a connection that comes back by itself, of which the transcript tells',
    facts({
      access: {
        localReadinessStatus: local,
        localReadinessIsTransientReconnect: true,
        turnConnectionInterrupted: true,
      },
    }),
    { isSendBlocked: false, reason: /^Reconnecting/ },
  ],
])('knows what to do with %s', (_, given, expected) => {
  // A missing text becomes '' and a missing pattern becomes /^$/, so the two match only each
  // other. For settings that are on their way, the notice must be empty while the reason starts
  // with 'Loading your chat settings'.
  const { isSendBlocked, notice, disabledReason } = composerGate(given);
  expect(isSendBlocked).toBe(expected.isSendBlocked);
  expect(notice?.message ?? '').toMatch(expected.notice ?? /^$/);
  expect(disabledReason ?? '').toMatch(expected.reason ?? /^$/);
});
