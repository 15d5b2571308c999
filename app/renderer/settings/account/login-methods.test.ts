/*
 * Runs the login method store against a stubbed cloud service and a stubbed desktop bridge, and
 * compares its snapshots with the expected states. Each test opens its own followed store, then
 * provokes reloads with focus events on the window or session events on the bridge. The service's
 * answers depend on an object that the tests change while the store is running. Since the stores
 * listen on the shared window and read its address, both are cleaned up after each test.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { authChannels, loginErrorChannels } from '../../../shared/channels/auth';
import { createServiceResponse, stubCloudService } from '../../services/cloud/service-fixture';
import { authSession } from '../../services/session/auth-session';
import { createSessionSnapshot } from '../../services/session/session-fixture';
import { createLoginMethodStore } from './login-methods';

const OFFERED = { github: true, google: true };
/**
 * Functions that stop the stores opened by the current test. A store that kept following would
 * also reload on the focus events of later tests.
 */
const ended: (() => void)[] = [];

/**
 * Opens the list of login methods for an account to which only GitHub is linked. Tests can link other methods through
 * `service.linked`.
 */
function openSection() {
  // Read anew for each request, so a test can change the answers after the store has been created.
  const service = { linked: { github: true, google: false }, isAway: false };
  const { bridge, sent } = stubCloudService(({ path }) => {
    if (service.isAway) return createServiceResponse({}, 503);
    // Copies the linked methods, so that a test's later change can't reach into an answer already
    // given.
    return path === '/auth/providers' ? OFFERED : { ...service.linked };
  });
  bridge.answer(loginErrorChannels.getPending, () => null);
  bridge.answer(loginErrorChannels.acknowledge, () => true);
  const methods = createLoginMethodStore('ada@example.com');
  ended.push(methods.follow());
  // Polls until the snapshot contains the given properties, because loads finish asynchronously.
  // Properties that aren't listed may have any value.
  const shows = (state: object) =>
    vi.waitFor(() => expect(methods.getSnapshot()).toMatchObject(state));
  return { service, bridge, sent, methods, shows };
}

afterEach(() => {
  // `splice(0)` empties the array while handing over its functions, so none of them is called
  // again after the next test.
  for (const end of ended.splice(0)) end();
  vi.unstubAllGlobals();
  window.history.replaceState(null, '', '/');
});

it('shows that a login method is being linked until the service confirms the link', async () => {
  const { service, bridge, methods, shows } = openSection();
  await shows({ known: { linked: { google: false }, offered: OFFERED } });
  // The session changes while `connect` is still waiting for the browser to open. The store has to
  // skip this reload, because a completed load resets `connecting` to null.
  bridge.answer(authChannels.beginLink, async () => {
    bridge.emit(authChannels.onSessionChanged, createSessionSnapshot());
    await new Promise((resolve) => setTimeout(resolve, 50));
  });
  // Starts a load whose answer doesn't contain Google yet. `connect` raises the load counter right
  // afterwards, so this answer is dropped instead of ending the connecting state.
  window.dispatchEvent(new Event('focus'));
  await methods.connect('google');
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(methods.getSnapshot().connecting).toBe('google');
  service.linked.google = true;
  // `connect` has returned by now, so this event does cause a reload, and its result ends the
  // connecting state.
  bridge.emit(authChannels.onSessionChanged, createSessionSnapshot({ generation: 2 }));
  await shows({ known: { linked: { google: true } }, connecting: null, error: null });
});

it('stops requesting access tokens while the expired token can’t be renewed', async () => {
  const { bridge, sent, shows } = openSection();
  await shows({ known: { offered: OFFERED } });
  const waiting = createSessionSnapshot({ refreshStatus: 'transient', expiresAt: 0, retryAt: 5 });
  let tokenRequests = 0;
  bridge.answer(authChannels.acquireAccessToken, () => {
    // Each token request changes the session again, which could set off the next request. Stopping
    // at 20 lets such a loop end in a failed expectation instead of running on.
    if (++tokenRequests < 20) bridge.emit(authChannels.onSessionChanged, waiting);
    return waiting;
  });
  authSession.applyDesktopSessionSnapshot(waiting);
  sent.length = 0;
  window.dispatchEvent(new Event('focus'));
  await vi.waitFor(() => expect(sent.length).toBeGreaterThanOrEqual(4));
  // Leaves time for further requests. If the emitted sessions caused new ones, the count would
  // climb past 2.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(tokenRequests).toBe(2);
});

it('shows why linking a login method has failed, also after the methods were loaded again', async () => {
  const { bridge, methods, shows } = openSection();
  await shows({ known: { offered: OFFERED } });
  bridge.answer(authChannels.beginLink, () => Promise.reject(new Error('no browser')));
  await methods.connect('google');
  await shows({
    connecting: null,
    error: 'Could not start Google connection. Please try again.',
  });
  bridge.emit(loginErrorChannels.raised, { id: '1', error: { code: 'auth_cancelled' } });
  await shows({ error: 'Connection canceled. You can try again.' });
  // A completed load removes only the error about loading, so the message about linking has to
  // survive it.
  window.dispatchEvent(new Event('focus'));
  await shows({ known: {}, error: 'Connection canceled. You can try again.' });
});

it('hides the error about loading the login methods as soon as they have loaded', async () => {
  const { service, shows } = openSection();
  // Only the newest load may change the state, so the result of the one started by `openSection`
  // no longer matters after the focus event.
  service.isAway = true;
  window.dispatchEvent(new Event('focus'));
  await shows({ error: 'Could not load your login methods. Please try again.' });
  service.isAway = false;
  window.dispatchEvent(new Event('focus'));
  await shows({ known: { offered: OFFERED }, error: null });
});

it('an error in the URL about linking a login method is displayed, and removed from the URL', async () => {
  // Has to happen before the store is opened, because `follow` reads the address only once, when
  // it starts.
  window.history.replaceState({ kept: 1 }, '', '/chat?auth_error=unheard&provider=gitlab&tab=2');
  const { shows } = openSection();
  await shows({ error: 'Could not connect that login method. Please try again.' });
  // Only `auth_error` and `provider` are taken out. Other parameters and the history state belong
  // to the page and stay.
  expect(window.location.search).toBe('?tab=2');
  expect(window.history.state).toEqual({ kept: 1 });
});
