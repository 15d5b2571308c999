/*
 * Builds a runtime state from fixtures, lets listSendObstacles derive what prevents sending, and
 * checks the notice that createSendObstacleNotice makes of it. The table compares button labels
 * and their disabled state, and the last test covers which problems produce a notice at all.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  blocked,
  createRuntimeAccessFixture,
  noWorkspace,
  type RuntimeAccessOverrides,
  shared,
  sleeping,
  stubDeviceIdentity,
} from '../conversation/runtime/placement-fixture';
import { listSendObstacles, type SendConditions } from '../conversation/sending/send-obstacles';
import { createSendObstacleNotice, type ObstacleRemedies } from './obstacle-notice';

beforeEach(stubDeviceIdentity);
// Restores globals replaced through vi.stubGlobal, so that no stub carries over into the next
// test.
afterEach(() => vi.unstubAllGlobals());

/**
 * Has neither canRetry nor isRetrying, so on its own it offers no button. Rows that expect one add
 * these fields.
 */
const gone = { status: 'disconnected', isAvailable: false, composerMessage: 'Gone' } as const;
const moveHere = { disabled: false, onClick() {} };

/**
 * The same place goes into both the obstacle list and the notice, so the two can't disagree.
 * Remedies are spread last, and moveHere is absent unless a test passes it.
 */
function notice(
  at: RuntimeAccessOverrides,
  facts: SendConditions = {},
  means: Partial<ObstacleRemedies> = {},
) {
  const place = createRuntimeAccessFixture(at);
  const credits = { isRefreshing: false, refresh() {} };
  return createSendObstacleNotice(listSendObstacles({ place, ...facts }), {
    place,
    credits,
    ...means,
  });
}

// Every row gets the moveHere remedy, yet only the two rows with an offline host expect 'Use this
// computer'. The other rows thus also check that this offer stays away.
it.each<[string, RuntimeAccessOverrides, offers: string[], SendConditions?]>([
  [
    'if the host is offline',
    { conversation: shared('offline') },
    ['Check again', 'Use this computer'],
  ],
  [
    'while the host is being checked',
    { conversation: shared('offline'), busy: { isRefreshingHostRuntime: true } },
    ['Checking…', 'Use this computer'],
  ],
  ['if files are missing', { conversation: noWorkspace }, ['Try again']],
  ['if the chat is paused', { conversation: sleeping }, ['Resume']],
  [
    'while the chat is waking up',
    { conversation: sleeping, handoff: { isWaking: true } },
    ['Getting ready…'],
  ],
  [
    'while the chat is being paused',
    { conversation: sleeping, handoff: { cloudRuntimeState: 'stopping' } },
    ['Pausing…'],
  ],
  [
    'if the chat has failed',
    { conversation: sleeping, handoff: { cloudRuntimeState: 'degraded' } },
    ['Try again'],
  ],
  ["if the runtime is gone and can't be restarted", { local: gone }, []],
  [
    'if the runtime requires a new sign-in',
    { local: { ...gone, canRetry: true, retryLabel: 'Sign in again' } },
    ['Sign in again'],
  ],
  [
    'while the runtime is being restarted',
    { local: { ...gone, isRetrying: true } },
    ['Trying again…'],
  ],
  ['if the balance is unknown', {}, ['Refresh balance'], { isBalanceUnknown: true }],
  [
    'if the usage of the plan is exhausted',
    {},
    ['Refresh usage'],
    { isModelUnavailable: true, usageNotice: 'Used up' },
  ],
])('offers buttons that may help %s', (_, at, offers, facts) => {
  const told = notice(at, facts, { moveHere });
  // Puts the main action before the secondary one, so the comparison below also fixes their order.
  // Missing buttons are dropped, and a null notice gives an empty list.
  const buttons = [told?.action, told?.secondaryAction].filter((button) => button !== undefined);
  expect(buttons.map(({ label }) => label)).toEqual(offers);
  // A label with "…" means that the action is running, so its button must be disabled.
  for (const { label, disabled } of buttons) expect(disabled).toBe(String(label).endsWith('…'));
});

it('shows no notice if a problem will resolve itself, or if the send button already explains it', () => {
  expect(notice({}, { areSettingsLoading: true, isLoadingChat: true, isEmpty: true })).toBeNull();
  // Settings are loading here too, but the lost runtime still has to be reported, with its own
  // composerMessage as the text.
  expect(notice({ local: gone }, { areSettingsLoading: true })?.message).toBe('Gone');
  // The later runtime_access replaces the one from sleeping. With it the chat gives no notice,
  // unlike the plain sleeping chat above, which offers 'Resume'.
  const moving = { ...sleeping, runtime_access: blocked('transitioning', 'runtime_offline') };
  expect(notice({ conversation: moving })).toBeNull();
});
