import { afterEach, expect, it, vi } from 'vitest';
import { authChannels, loginErrorChannels } from '../../../shared/channels/auth';
import { reply, stubService } from '../../services/cloud/service-fixture';
import { authSession } from '../../services/session/auth-session';
import { snapshotOf } from '../../services/session/session-fixture';
import { createLoginMethods } from './login-methods';

const OFFERED = { github: true, google: true };
const ended: (() => void)[] = [];

/** The section on screen; the service's linked methods can be changed. */
function follow() {
  const service = { linked: { github: true, google: false }, isAway: false };
  const { bridge, sent } = stubService(({ path }) => {
    if (service.isAway) return reply({}, 503);
    return path === '/auth/providers' ? OFFERED : { ...service.linked };
  });
  bridge.answer(loginErrorChannels.getPending, () => null);
  bridge.answer(loginErrorChannels.acknowledge, () => true);
  const methods = createLoginMethods('ada@example.com');
  ended.push(methods.follow());
  const shows = (state: object) =>
    vi.waitFor(() => expect(methods.getSnapshot()).toMatchObject(state));
  return { service, bridge, sent, methods, shows };
}

afterEach(() => {
  for (const end of ended.splice(0)) end();
  vi.unstubAllGlobals();
  window.history.replaceState(null, '', '/');
});

it('shows a link as under way until the service tells of it', async () => {
  const { service, bridge, methods, shows } = follow();
  await shows({ known: { linked: { google: false }, offered: OFFERED } });
  // As it begins, the main process tells the session anew.
  bridge.answer(authChannels.beginLink, async () => {
    bridge.emit(authChannels.onSessionChanged, snapshotOf());
    await new Promise((resolve) => setTimeout(resolve, 50));
  });
  // The click brings the window to the front first: that load is older than the link.
  window.dispatchEvent(new Event('focus'));
  await methods.connect('google');
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(methods.getSnapshot().connecting).toBe('google');
  service.linked.google = true;
  bridge.emit(authChannels.onSessionChanged, snapshotOf({ generation: 2 }));
  await shows({ known: { linked: { google: true } }, connecting: null, error: null });
});

it('comes to rest while the token is old and can not be renewed', async () => {
  const { bridge, sent, shows } = follow();
  await shows({ known: { offered: OFFERED } });
  const waiting = snapshotOf({ refreshStatus: 'transient', expiresAt: 0, retryAt: 5 });
  let questions = 0;
  bridge.answer(authChannels.acquireAccessToken, () => {
    // Whoever asks for a token makes the main process tell the session to everybody.
    if (++questions < 20) bridge.emit(authChannels.onSessionChanged, waiting);
    return waiting;
  });
  authSession.applyDesktopSessionSnapshot(waiting);
  sent.length = 0;
  window.dispatchEvent(new Event('focus'));
  await vi.waitFor(() => expect(sent.length).toBeGreaterThanOrEqual(4));
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(questions).toBe(2);
});

it('says why a link did not begin or did not succeed, beside the methods', async () => {
  const { bridge, methods, shows } = follow();
  await shows({ known: { offered: OFFERED } });
  bridge.answer(authChannels.beginLink, () => Promise.reject(new Error('no browser')));
  await methods.connect('google');
  await shows({
    connecting: null,
    error: 'Could not start Google connection. Please try again.',
  });
  bridge.emit(loginErrorChannels.raised, { id: '1', error: { code: 'auth_cancelled' } });
  await shows({ error: 'Connection canceled. You can try again.' });
  window.dispatchEvent(new Event('focus'));
  await shows({ known: {}, error: 'Connection canceled. You can try again.' });
});

it('forgets that it could not load as soon as it can', async () => {
  const { service, shows } = follow();
  service.isAway = true;
  window.dispatchEvent(new Event('focus'));
  await shows({ error: 'Could not load your login methods. Please try again.' });
  service.isAway = false;
  window.dispatchEvent(new Event('focus'));
  await shows({ known: { offered: OFFERED }, error: null });
});

it('reads once from the address how a link ended in an ordinary browser', async () => {
  window.history.replaceState({ kept: 1 }, '', '/chat?auth_error=unheard&provider=gitlab&tab=2');
  const { shows } = follow();
  await shows({ error: 'Could not connect that login method. Please try again.' });
  expect(window.location.search).toBe('?tab=2');
  expect(window.history.state).toEqual({ kept: 1 });
});
