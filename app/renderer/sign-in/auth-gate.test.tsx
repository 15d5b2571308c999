/*
 * Renders the gate inside the auth provider and drives it through a fake bridge to the main
 * process: session changes and login errors are emitted as events, and the messages the page sent
 * are read back from the fake. Timers are faked, so the delays of one, five, eight and ten seconds
 * pass at once and can be checked to the millisecond. The session and the stored diagnostics
 * choice outlive a rendered page, so they are reset after each test.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { FakeBridge } from '../../bridge/fake-bridge';
import type { AuthLoginError } from '../../shared/auth-error';
import type { DesktopSessionSnapshot } from '../../shared/channels/auth';
import { authChannels, loginErrorChannels } from '../../shared/channels/auth';
import { createConsentStatus } from '../../shared/channels/consent-fixture';
import { diagnosticsChannels } from '../../shared/channels/diagnostics';
import { windowChannels } from '../../shared/channels/window';
import { authApi } from '../services/session/auth-api';
import { AuthProvider } from '../services/session/auth-provider';
import { authSession } from '../services/session/auth-session';
import {
  createSessionSnapshot,
  SIGNED_OUT,
  stubMainProcessBridge,
} from '../services/session/session-fixture';
import { AuthGate } from './auth-gate';
import {
  recordPendingDiagnosticsOptIn,
  takePendingDiagnosticsOptIn,
} from './pending-diagnostics-opt-in';

const CHOICE = 'Share app diagnostics to help improve Vostrel';

let fake: FakeBridge;

/**
 * Both session requests get the same snapshot, so the status stays as the test set it, whichever
 * one the provider sends. Advancing by 0 ms lets promises and due timers finish before the test
 * looks at the screen.
 */
async function openWith(changes: Partial<DesktopSessionSnapshot>) {
  fake.answer(authChannels.bootstrapSession, () => createSessionSnapshot(changes));
  fake.answer(authChannels.getSession, () => createSessionSnapshot(changes));
  render(
    <AuthProvider>
      <AuthGate>
        <p>The application</p>
      </AuthGate>
    </AuthProvider>,
  );
  await act(() => vi.advanceTimersByTimeAsync(0));
}

/**
 * Emits a session change while the page is open. Fields that are left out come from the fixture,
 * whose default is a signed-in session, so `tell({})` signs the user in.
 */
const tell = (changes: Partial<DesktopSessionSnapshot>) =>
  act(async () => fake.emit(authChannels.onSessionChanged, createSessionSnapshot(changes)));

/**
 * The random ID gives each error its own identity, even if two errors have the same content.
 */
const refuse = (error: AuthLoginError) =>
  act(async () => fake.emit(loginErrorChannels.raised, { id: `${Math.random()}`, error }));

const click = (element: HTMLElement) => act(async () => fireEvent.click(element));
const button = (name: string) => screen.getByRole('button', { name });
/**
 * The buttons use `aria-disabled` and not the `disabled` attribute, so a click still reaches them
 * and the page itself has to ignore it.
 */
const isDisabled = (name: string) => button(name).getAttribute('aria-disabled') === 'true';
/**
 * The modes sent to the window so far, in order and with repeats. Comparing the whole list
 * therefore also shows that no mode was sent twice.
 */
const onboardingModes = () =>
  fake.sent
    .filter(({ channel }) => channel === windowChannels.setOnboardingMode.name)
    .map(({ args }) => args[0]);

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ['info', 'warn'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
  // The default for all tests is that both providers are available. Tests that need another answer
  // replace it.
  vi.spyOn(authApi, 'getProviders').mockResolvedValue({ github: true, google: true });
  fake = stubMainProcessBridge();
  fake.answer(windowChannels.setOnboardingMode, (enabled) => enabled);
  fake.answer(loginErrorChannels.getPending, () => null);
  fake.answer(loginErrorChannels.acknowledge, () => true);
});

afterEach(() => {
  cleanup();
  // The session object belongs to its module and would carry its status into the next test. It is
  // reset after `cleanup`, when no component is left to react to the change.
  authSession.applyDesktopSessionSnapshot(
    createSessionSnapshot({ ...SIGNED_OUT, status: 'unknown' }),
  );
  sessionStorage.clear();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

describe('AuthGate', () => {
  it('shows the application while the user is signed in, and the login page afterwards', async () => {
    await openWith({});
    expect(screen.getByText('The application')).toBeDefined();
    await tell(SIGNED_OUT);
    expect(screen.getByRole('heading', { name: 'Login to your account' })).toBeDefined();
  });

  it('says after eight seconds that the service is unavailable, and shows the application when the service is back', async () => {
    const away = { ...SIGNED_OUT, status: 'unknown', refreshStatus: 'transient' } as const;
    await openWith(away);
    expect(screen.getByRole('status', { name: 'Preparing Vostrel' })).toBeDefined();
    await act(() => vi.advanceTimersByTimeAsync(1000));
    screen.getByRole('status', { name: 'Loading Vostrel' });
    // 1000 + 6999 = 7999 ms, one short of the limit, so there is no heading yet. The next step of
    // 1 ms reaches 8000 and brings up the recovery screen.
    await act(() => vi.advanceTimersByTimeAsync(6999));
    expect(screen.queryByRole('heading')).toBeNull();
    await act(() => vi.advanceTimersByTimeAsync(1));
    expect(screen.getByRole('heading', { name: 'Can’t reach the cloud service' })).toBeDefined();
    // The status is still unknown, but the screen now names the key store as the cause instead of
    // the cloud service.
    await tell({ ...away, isKeyStoreAway: true });
    screen.getByRole('heading', { name: 'Can’t read your saved sign-in' });

    // Holds the retry open until the test calls `answer`, so that the busy state of the button can
    // be observed.
    let answer = (_snapshot: DesktopSessionSnapshot) => {};
    const answered = new Promise<DesktopSessionSnapshot>((resolve) => {
      answer = resolve;
    });
    fake.answer(authChannels.retrySession, () => answered);
    await click(button('Retry'));
    expect(isDisabled('Retrying…')).toBe(true);
    // The retry completes but the service is still away: the screen stays, and its button has to
    // become usable again.
    await act(async () => answer(createSessionSnapshot(away)));
    expect(isDisabled('Retry')).toBe(false);
    await tell({});
    expect(screen.getByText('The application')).toBeDefined();
  });

  it('doesn’t resize the small sign-in window when the login page replaces the loading screen', async () => {
    await openWith({ ...SIGNED_OUT, status: 'unknown' });
    // After eight seconds the recovery screen is showing, so the login page takes over from a
    // screen that also uses the small window. A single `true` in the list means that the window
    // was left alone during the change.
    await act(() => vi.advanceTimersByTimeAsync(8000));
    await tell(SIGNED_OUT);
    // Gives a message that is sent with a short delay time to arrive before the list is read.
    await act(() => vi.advanceTimersByTimeAsync(10));
    expect(onboardingModes()).toEqual([true]);
    await tell({});
    await act(() => vi.advanceTimersByTimeAsync(10));
    expect(onboardingModes()).toEqual([true, false]);
  });
});

describe('the login page', () => {
  it('continues the sign-in in the browser, and shows the error if that fails', async () => {
    // An answer without an error means that the browser was opened. The rest of the sign-in
    // happens outside the page, which is why its failure arrives later as an event.
    fake.answer(authChannels.beginLogin, () => {});
    await openWith(SIGNED_OUT);
    await click(button('Continue with GitHub'));
    expect(fake.sent).toContainEqual({ channel: 'auth:begin-login', args: ['github'] });
    expect(screen.getByRole('status').textContent).toBe(
      'Complete sign-in in your browser, then return to Vostrel.',
    );
    await refuse({ code: 'account_exists', provider: 'google' });
    expect(screen.getByRole('alert').textContent).toContain('registered with Google');
    // The error replaces the notice, so the page doesn't ask the user to complete a sign-in that
    // has already failed.
    expect(screen.queryByRole('status')).toBeNull();
  });

  it('starts only one sign-in at a time, and gives the browser ten seconds to open', async () => {
    // This promise never settles, so only the time limit can end the attempt.
    fake.answer(authChannels.beginLogin, () => new Promise(() => {}));
    await openWith(SIGNED_OUT);
    await click(button('Continue with GitHub'));
    expect([isDisabled('Opening browser…'), isDisabled('Continue with Google')]).toEqual([
      true,
      true,
    ]);
    // The other provider is blocked as well while the first one is starting, so this click must
    // not send a second message.
    await click(button('Continue with Google'));
    expect(fake.sent.filter(({ channel }) => channel === 'auth:begin-login')).toHaveLength(1);
    await act(() => vi.advanceTimersByTimeAsync(10_000));
    expect(screen.getByRole('alert').textContent).toContain('Could not open the browser.');
    expect(isDisabled('Continue with GitHub')).toBe(false);
  });

  // Each row has a name, the providers that the service reports, the expected buttons and the
  // expected message. Null as the providers makes the request fail, and null as the message means
  // that none may appear.
  it.each([
    ['Google only', { github: false, google: true }, ['Continue with Google'], null],
    ['none', { github: false, google: false }, [], 'No OAuth providers are configured.'],
    ['no answer', null, [], 'Could not reach the auth backend'],
  ])(
    'offers the sign-in providers that the service supports: %s',
    async (_case, providers, buttons, text) => {
      // The method is already a spy, so this returns the same spy and the answers below replace
      // the default from `beforeEach`.
      const getProviders = vi.spyOn(authApi, 'getProviders');
      if (providers) getProviders.mockResolvedValue(providers);
      else getProviders.mockRejectedValue(new TypeError('Failed to fetch'));
      await openWith(SIGNED_OUT);
      expect(screen.queryAllByRole('button').map(({ textContent }) => textContent)).toEqual(
        buttons,
      );
      // The message may have either role, but there must be no more than one in total.
      const messages = [...screen.queryAllByRole('alert'), ...screen.queryAllByRole('status')];
      expect(messages).toHaveLength(text ? 1 : 0);
      if (text) expect(messages[0]?.textContent).toContain(text);
    },
  );

  it('loads the sign-in providers again after a failure', async () => {
    // Only the first request fails. The next one gets the default answer from `beforeEach`, with
    // both providers.
    vi.spyOn(authApi, 'getProviders').mockRejectedValueOnce(new TypeError('Failed to fetch'));
    await openWith(SIGNED_OUT);
    expect(screen.queryByRole('button')).toBeNull();
    await act(() => vi.advanceTimersByTimeAsync(5000));
    expect(screen.queryByRole('alert')).toBeNull();
    expect(button('Continue with GitHub')).toBeDefined();
  });

  it('opens an invitation in the desktop app if the page runs in a browser', async () => {
    // Removes the stubbed globals, so the page runs without the bridge, as in a browser. Requests
    // then go through `fetch`, which answers 401 here.
    vi.unstubAllGlobals();
    vi.stubGlobal('fetch', async () => new Response('{}', { status: 401 }));
    window.history.replaceState(null, '', '/invite/a%20b');
    await openWith(SIGNED_OUT);
    const link = screen.getByRole('link', { name: 'Open Vostrel desktop' });
    // The token keeps its encoding on the way from the path to the link: `a%20b` must not turn
    // into `a b`.
    expect(link.getAttribute('href')).toBe('vostrel://invite/a%20b');
    expect(screen.queryAllByRole('status')).toEqual([]);
    expect(authApi.getProviders).not.toHaveBeenCalled();
    // The address is shared by the tests in this file and `afterEach` doesn't restore it.
    window.history.replaceState(null, '', '/');
  });

  it('explains why the user has to sign in again', async () => {
    await openWith({
      ...SIGNED_OUT,
      status: 'reauthentication_required',
      reauthenticationReason: 'Your session has expired.',
    });
    expect(screen.getByRole('status').textContent).toBe('Your session has expired.');
  });
});

describe('the choice to share diagnostics', () => {
  it('is stored while the user signs in in the browser, and removed if that fails', async () => {
    fake.answer(authChannels.beginLogin, () => {});
    await openWith(SIGNED_OUT);
    await click(button('Continue with GitHub'));
    // The checkbox hasn't been touched, so its preset value is stored as a choice to share that
    // isn't explicit.
    expect(takePendingDiagnosticsOptIn()).toEqual({ share: true, explicit: false });
    await click(button('Continue with GitHub'));
    // The box is changed after the sign-in has started, and the stored choice has to follow: from
    // sharing by default to an explicit refusal.
    await click(screen.getByRole('checkbox', { name: CHOICE }));
    expect(takePendingDiagnosticsOptIn()).toEqual({ share: false, explicit: true });
    await click(button('Continue with GitHub'));
    await refuse({ code: 'auth_cancelled' });
    expect(takePendingDiagnosticsOptIn()).toBeNull();
  });

  // Each row has the saved consent, the stored choice, its age and whether consent is granted. A
  // refusal grants nothing, and a choice that is 600,001 ms old, just over ten minutes, has
  // expired. A saved `allowed` or `denied` is left as it is, whereas an explicit choice to share
  // replaces `denied_pending_sync`.
  it.each([
    ['unset', { share: true, explicit: false }, 0, true],
    ['unset', { share: false, explicit: true }, 0, false],
    ['unset', { share: true, explicit: true }, 600_001, false],
    ['allowed', { share: true, explicit: true }, 0, false],
    ['denied', { share: true, explicit: false }, 0, false],
    ['denied_pending_sync', { share: true, explicit: true }, 0, true],
  ] as const)(
    '(saved consent: %s, choice: %j, made %i ms ago) is applied after sign-in: %s',
    async (state, { share, explicit }, age, isGranted) => {
      const setConsent = vi.fn(() => createConsentStatus());
      fake.answer(diagnosticsChannels.getConsent, () => createConsentStatus({ state }));
      fake.answer(diagnosticsChannels.setConsent, setConsent);
      recordPendingDiagnosticsOptIn(share, explicit);
      // The clock is moved after the choice is recorded and before the page opens, so the choice
      // has the given age when it is read.
      vi.setSystemTime(Date.now() + age);
      await openWith({});
      expect(setConsent).toHaveBeenCalledTimes(isGranted ? 1 : 0);
      // The stored choice is used up in every case, even if it granted nothing, so it can't affect
      // a later sign-in.
      expect(sessionStorage).toHaveLength(0);
    },
  );
});
