/*
 * Connects the session's IPC channels to the supervisor, which holds the session state and does
 * the work. Requests are passed on and its results are returned as the replies. The handlers'
 * unsubscribe functions are collected, so the caller gets a single function to undo the setup.
 */
import { CleanUps } from '../../../base/common/clean-ups';
import type { AuthUser } from '../../shared/channels/auth';
import { authChannels } from '../../shared/channels/auth';
import type { ChannelRegistry, Unsubscribe } from '../../shell';
import type { DesktopSessionSupervisor } from './desktop-session-supervisor';

/**
 * Checks the ID and nothing else, so the other fields of an accepted user may still be missing or
 * have the wrong type.
 */
const isSessionUser = (user: unknown): user is AuthUser =>
  typeof user === 'object' &&
  user !== null &&
  typeof (user as AuthUser).id === 'string' &&
  (user as AuthUser).id !== '';

/** Registers the IPC channels for the user's session. */
export function setupDesktopSessionIpc(
  channels: ChannelRegistry,
  supervisor: DesktopSessionSupervisor,
): Unsubscribe {
  const cleanUps = new CleanUps();
  cleanUps.add(
    channels.handle(authChannels.getSession, () => supervisor.getSnapshot()),
    channels.handle(authChannels.bootstrapSession, () => supervisor.bootstrap()),
    channels.handle(authChannels.acquireAccessToken, () => supervisor.acquireAccessToken()),
    channels.handle(authChannels.reportUnauthorized, (_sender, generation) =>
      supervisor.reportUnauthorized(generation),
    ),
    channels.handle(authChannels.retrySession, () => supervisor.retryNow()),
    channels.handle(authChannels.resumeSession, () => supervisor.resume()),
    channels.handle(authChannels.logout, () => supervisor.logout()),
    channels.handle(authChannels.updateUser, (_sender, user) => {
      // The declared types do not bind a sender at run time. Throwing here keeps an invalid user
      // from reaching the supervisor.
      if (!isSessionUser(user)) throw new Error('Invalid desktop session user.');
      supervisor.updateUser(user);
      return supervisor.getSnapshot();
    }),
  );
  return cleanUps.run;
}
