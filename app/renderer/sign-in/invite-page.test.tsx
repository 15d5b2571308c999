/*
 * Renders the invitation page against a stubbed cloud service that answers two kinds of request:
 * the preview of a shared conversation and the request to join it. The tests follow the page from
 * the preview to the automatic join and the `onJoined` callback, and check where it has to stop:
 * signed out, no access, service away, link ended or page closed. Counting the join requests shows
 * whether the page joined too often or too early.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { authChannels } from '../../shared/channels/auth';
import { createServiceResponse, stubCloudService } from '../services/cloud/service-fixture';
import { TransientAuthenticationError } from '../services/session/api-error';
import { AuthProvider } from '../services/session/auth-provider';
import { authSession } from '../services/session/auth-session';
import { createSessionSnapshot, SIGNED_OUT } from '../services/session/session-fixture';
import { InviteJoinPage } from './invite-page';

const PREVIEW = { title: 'Plan the release', host_display_name: 'Bob', status: 'active' };
const onJoined = vi.fn();

/**
 * Requests whose path ends in `/join` get the answer of `join`, and all others that of `preview`.
 * Both functions run again for each request, so their answers can change during a test. Returns a
 * function that counts the join requests so far.
 */
function stubInvite(preview: () => unknown, join: () => unknown) {
  const service = stubCloudService(({ path }) => (path.endsWith('/join') ? join() : preview()));
  // The bridge reports whatever the session holds when it is asked, so mounting the provider keeps
  // the state that a test has set.
  service.bridge.answer(authChannels.bootstrapSession, () =>
    createSessionSnapshot(authSession.getState()),
  );
  service.bridge.answer(authChannels.getSession, () =>
    createSessionSnapshot(authSession.getState()),
  );
  return () => service.lines().filter((line) => line.endsWith('/join')).length;
}

const page = (token: string) => (
  <AuthProvider>
    <InviteJoinPage token={token} onJoined={onJoined} />
  </AuthProvider>
);

// The mock is shared by all tests, so calls from the previous one have to be forgotten.
beforeEach(() => onJoined.mockClear());
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

it('joins the shared conversation automatically, once for each link', async () => {
  const joins = stubInvite(
    () => PREVIEW,
    () => ({ conversation_id: 'c' }),
  );
  const { rerender } = render(page('one'));
  await vi.waitFor(() => expect(onJoined).toHaveBeenCalledWith('c'));
  screen.getByText('Bob shared this Vostrel conversation.');
  // Rendering the same token again must not join a second time, while the new token below counts
  // as another link.
  await act(async () => rerender(page('one')));
  expect(joins()).toBe(1);
  rerender(page('two'));
  await vi.waitFor(() => expect(joins()).toBe(2));
});

it('if the account has no access to a shared conversation, the page says so and lets the user retry', async () => {
  // Each join request takes the next answer: the automatic one is refused, and the one after the
  // click succeeds.
  const answers = [
    createServiceResponse({ detail: 'You are NOT invited here.' }, 403),
    { conversation_id: 'c' },
  ];
  stubInvite(
    () => PREVIEW,
    () => answers.shift(),
  );
  render(page('one'));
  await screen.findByText(/^This account cannot access this conversation/);
  const button = await screen.findByRole('button', { name: 'Open conversation' });
  await act(async () => button.click());
  expect(onJoined).toHaveBeenCalledWith('c');
});

it('a signed-out user has to sign in before they can join a shared conversation', async () => {
  const joins = stubInvite(
    () => PREVIEW,
    () => ({ conversation_id: 'c' }),
  );
  // Has to happen before rendering, because the page joins by itself if the user is signed in.
  authSession.applyDesktopSessionSnapshot(createSessionSnapshot(SIGNED_OUT));
  render(page('one'));
  await screen.findByText('Sign in, then reopen this share link.');
  expect(joins()).toBe(0);
});

it.each([new TypeError('Failed to fetch'), new TransientAuthenticationError(null)])(
  'says that the service is unavailable, not the link (%s), and lets the user try again',
  async (failure) => {
    // True for the first preview only, so the retry gets a proper answer.
    const isAway = vi.fn(() => false).mockReturnValueOnce(true);
    stubInvite(
      () => {
        if (isAway()) throw failure;
        return PREVIEW;
      },
      () => ({ conversation_id: 'c' }),
    );
    render(page('one'));
    await screen.findByText(/^The cloud service cannot be reached/);
    expect(screen.queryByText('This share link is unavailable.')).toBeNull();
    await act(async () => screen.getByRole('button', { name: 'Retry' }).click());
    await vi.waitFor(() => expect(onJoined).toHaveBeenCalledWith('c'));
  },
);

it('a shared conversation isn’t opened if the user leaves the invitation page while joining it', async () => {
  let answer = (_body: unknown) => {};
  const joins = stubInvite(
    () => PREVIEW,
    () =>
      new Promise((resolve) => {
        // Keeps the join request open until the test answers it.
        answer = resolve;
      }),
  );
  const { unmount } = render(page('one'));
  // The request must be under way before the page is removed, or the test would pass without any
  // join to ignore.
  await vi.waitFor(() => expect(joins()).toBe(1));
  unmount();
  await act(async () => answer({ conversation_id: 'c' }));
  expect(onJoined).not.toHaveBeenCalled();
});

it('the invitation page says so if a share link is no longer valid', async () => {
  stubInvite(
    () => createServiceResponse({ detail: 'This link has ended.' }, 410),
    () => ({}),
  );
  render(page('one'));
  await screen.findByText('This share link is unavailable.');
  // The reason given by the service is shown along with the page's own message.
  screen.getByText('This link has ended.');
});
