/*
 * Resolves the runtime access of an active turn in several situations and compares two flags, the
 * interrupted connection first and the unavailable host second.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type ChatRuntimeFacts, resolveChatRuntimeAccess } from './chat-runtime-access';
import {
  createRuntimeAccessFixture,
  type RuntimeAccessOverrides,
  shared,
  stubDeviceIdentity,
} from './placement-fixture';

beforeEach(stubDeviceIdentity);
afterEach(() => vi.unstubAllGlobals());

it('during a turn, a lost connection and an unavailable host computer are reported as different problems', () => {
  const turn = (place: RuntimeAccessOverrides, facts: Partial<ChatRuntimeFacts> = {}) => {
    const access = resolveChatRuntimeAccess({
      placement: createRuntimeAccessFixture(place),
      connectionStatus: 'connected',
      hasConnectedOnce: true,
      isLoadingConversation: false,
      turnActive: true,
      ...facts,
    });
    return [access.turnConnectionInterrupted, access.turnHostUnavailable];
  };
  expect(turn({})).toEqual([false, false]);
  expect(turn({}, { connectionStatus: 'reconnecting' })).toEqual([true, false]);
  // A local runtime that is reconnecting counts only as an interrupted connection, although
  // `isAvailable` is false. Once its status is `disconnected`, the same value is reported as an
  // unavailable host.
  expect(turn({ local: { status: 'reconnecting', isAvailable: false } })).toEqual([true, false]);
  expect(turn({ local: { status: 'disconnected', isAvailable: false } })).toEqual([false, true]);
  expect(turn({ conversation: shared('offline') })).toEqual([false, true]);
  // Neither flag is set while this computer is offline, because another message already says so.
  expect(turn({ local: { status: 'offline', isAvailable: false } })).toEqual([false, false]);
});
