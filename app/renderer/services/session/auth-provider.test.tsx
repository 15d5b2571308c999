/*
 * Tests the provider, its hook and the recovery callback against a stubbed main process. Snapshots
 * reach the shared `authSession` either as events of the stub or by a direct call, and the tests
 * then check what was rendered or how often the callback ran.
 */
import { act, render, renderHook, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { authChannels } from '../../../shared/channels/auth';
import { AuthProvider, useAuth } from './auth-provider';
import { authSession } from './auth-session';
import { useOnAuthRecovered } from './on-auth-recovered';
import { createSessionSnapshot, SIGNED_OUT, stubMainProcessBridge } from './session-fixture';

function Status() {
  const { status, user } = useAuth();
  return <p>{`${status} ${user?.id ?? 'nobody'}`}</p>;
}

// `authSession` is one instance for the whole module, so a session left over from one test would
// show up in the next.
afterEach(() => {
  vi.unstubAllGlobals();
  authSession.clear();
});

it('AuthProvider shows the session of the main process, and updates it until it is unmounted', async () => {
  const { answer, emit, listenerCount } = stubMainProcessBridge();
  answer(authChannels.bootstrapSession, () => createSessionSnapshot(SIGNED_OUT));
  answer(authChannels.getSession, () => createSessionSnapshot(SIGNED_OUT));
  answer(authChannels.logout, () => createSessionSnapshot(SIGNED_OUT));
  const { unmount } = render(
    <AuthProvider>
      <Status />
    </AuthProvider>,
  );
  await screen.findByText('unauthenticated nobody');
  // `act` makes React apply the state change before the next line, which looks for the text
  // without waiting.
  act(() => emit(authChannels.onSessionChanged, createSessionSnapshot()));
  expect(screen.getByText('authenticated ada')).toBeDefined();
  unmount();
  expect(listenerCount(authChannels.onSessionChanged)).toBe(0);
});

it('useAuth throws an error outside of AuthProvider', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(() => render(<Status />)).toThrow('useAuth must be used inside AuthProvider');
});

it('useOnAuthRecovered calls back when the token can be renewed again, or the network returns', () => {
  stubMainProcessBridge();
  const apply = (changes: Parameters<typeof createSessionSnapshot>[0]) =>
    act(() => {
      authSession.applyDesktopSessionSnapshot(createSessionSnapshot(changes));
    });
  apply({});
  const reload = vi.fn();
  const { unmount } = renderHook(() => useOnAuthRecovered(reload));
  apply({ refreshStatus: 'transient' });
  // The renewal works again here, but for bob instead of ada. A change of account doesn't count as
  // a recovery, so nothing is called.
  apply({ user: { id: 'bob' } });
  expect(reload).not.toHaveBeenCalled();
  // Now bob's session fails and recovers with the same user, which is the first call.
  apply({ refreshStatus: 'transient', user: { id: 'bob' } });
  apply({ user: { id: 'bob' } });
  expect(reload).toHaveBeenCalledTimes(1);
  // The network's return counts by itself, without any change of the session.
  window.dispatchEvent(new Event('online'));
  expect(reload).toHaveBeenCalledTimes(2);
  unmount();
  window.dispatchEvent(new Event('online'));
  expect(reload).toHaveBeenCalledTimes(2);
});
