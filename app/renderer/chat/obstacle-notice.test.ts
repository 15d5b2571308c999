import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  blocked,
  noWorkspace,
  type PlaceFacts,
  placeOf,
  shared,
  sleeping,
  stubThisDevice,
} from '../conversation/runtime/place-fixture';
import { obstaclesTo, type SendFacts } from '../conversation/sending/send-obstacles';
import { type Means, obstacleNotice } from './obstacle-notice';

beforeEach(stubThisDevice);
afterEach(() => vi.unstubAllGlobals());

const gone = { status: 'disconnected', isAvailable: false, composerMessage: 'Gone' } as const;
const moveHere = { disabled: false, onClick() {} };

function notice(at: PlaceFacts, facts: SendFacts = {}, means: Partial<Means> = {}) {
  const place = placeOf(at);
  const credits = { isRefreshing: false, refresh() {} };
  return obstacleNotice(obstaclesTo({ place, ...facts }), { place, credits, ...means });
}

it.each<[string, PlaceFacts, offers: string[], SendFacts?]>([
  ['a host who is away', { conversation: shared('offline') }, ['Check again', 'Use this computer']],
  [
    'a host who is looked for',
    { conversation: shared('offline'), busy: { isRefreshingHostRuntime: true } },
    ['Checking…', 'Use this computer'],
  ],
  ['files that are missing', { conversation: noWorkspace }, ['Try again']],
  ['a paused chat', { conversation: sleeping }, ['Resume']],
  ['a waking chat', { conversation: sleeping, handoff: { isWaking: true } }, ['Getting ready…']],
  [
    'a chat that goes to sleep',
    { conversation: sleeping, handoff: { cloudRuntimeState: 'stopping' } },
    ['Pausing…'],
  ],
  [
    'a broken chat',
    { conversation: sleeping, handoff: { cloudRuntimeState: 'degraded' } },
    ['Try again'],
  ],
  ['a runtime that nobody can help', { local: gone }, []],
  [
    'a runtime that wants a new sign-in',
    { local: { ...gone, canRetry: true, retryLabel: 'Sign in again' } },
    ['Sign in again'],
  ],
  ['a runtime that is tried again', { local: { ...gone, isRetrying: true } }, ['Trying again…']],
  ['an unknown balance', {}, ['Refresh balance'], { isBalanceUnknown: true }],
  [
    'a plan that is used up',
    {},
    ['Refresh usage'],
    { isModelUnavailable: true, usageNotice: 'Used up' },
  ],
])('offers a way on with %s', (_, at, offers, facts) => {
  const told = notice(at, facts, { moveHere });
  const buttons = [told?.action, told?.secondaryAction].filter((button) => button !== undefined);
  expect(buttons.map(({ label }) => label)).toEqual(offers);
  // A running one can't be asked for again.
  for (const { label, disabled } of buttons) expect(disabled).toBe(String(label).endsWith('…'));
});

it('says nothing of what is over in a moment or told at the button', () => {
  expect(notice({}, { areSettingsLoading: true, isLoadingChat: true, isEmpty: true })).toBeNull();
  expect(notice({ local: gone }, { areSettingsLoading: true })?.message).toBe('Gone');
  const moving = { ...sleeping, runtime_access: blocked('transitioning', 'runtime_offline') };
  expect(notice({ conversation: moving })).toBeNull();
});
