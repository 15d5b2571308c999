/*
 * Connects the channels of the GitHub settings page to a `GitHubIntegration` and turns outcomes
 * into plain objects with a `success` flag, so that a failed operation reaches the page as a
 * message. Most handlers go through `answer`, either as `read`, which forgets the held
 * credentials, or as `change`, which also makes running requests fail. Connecting has its own
 * handler because its failure can carry a status.
 */
import { CleanUps } from '../../../../../../base/common/clean-ups';
import { getErrorMessage } from '../../../../../../base/common/message-of';
import type { ChannelRegistry, Unsubscribe } from '../../../../../shell';
import { githubChannels } from '../../../contract/github';
import type { GitHubIntegration } from './github-integration';
import { GitHubConnectError } from './github-integration-service';

/** The credentials of the GitHub App that are kept in memory. */
export interface HeldCredentials {
  /** Forgets the credentials. Doesn't cancel requests that are already running. */
  forget(): void;
  /** Forgets the credentials, and makes running requests fail. */
  clear(): void;
}

const failureOf = (error: unknown) => ({
  success: false as const,
  error: getErrorMessage(error) || 'Could not update GitHub connection.',
});

/**
 * Handles the requests of the GitHub settings page. Each request also discards the cached credentials, so that git
 * commands request new ones.
 */
export function setupGitHubIntegrationIpc(
  channels: ChannelRegistry,
  github: GitHubIntegration,
  held: HeldCredentials,
): Unsubscribe {
  // The operation is already running when it's passed in. The credentials are discarded only after
  // it succeeds, so a failed change leaves them in place.
  async function answer<Status>(invalidate: () => void, operation: Promise<Status>) {
    try {
      const status = await operation;
      invalidate();
      return { success: true as const, status };
    } catch (error) {
      return failureOf(error);
    }
  }
  const read = <Status>(operation: Promise<Status>) => answer(held.forget, operation);
  const change = <Status>(operation: Promise<Status>) => answer(held.clear, operation);
  // For operations that resolve with nothing: drops the empty `status`. Destructuring separates
  // `success` from `error`, so the type of `rest` has to be narrowed with `in`.
  const done = async (operation: Promise<void>) => {
    const { success, ...rest } = await read(operation);
    return success ? { success } : { success, error: 'error' in rest ? rest.error : '' };
  };

  const cleanUps = new CleanUps();
  // `github.cancel` is registered as a clean-up too, so unsubscribing also aborts a sign-in that
  // is still waiting for the user. It's passed unbound and must not depend on `this`.
  cleanUps.add(
    channels.handle(githubChannels.githubSourceStatus, () => read(github.sourceStatus())),
    channels.handle(githubChannels.githubStatus, () => read(github.status())),
    channels.handle(githubChannels.githubConnect, async () => {
      try {
        const status = await github.connect();
        held.clear();
        return { success: true as const, status };
      } catch (error) {
        // Even a `GitHubConnectError` may have no status; the spread below then omits the key.
        const status = error instanceof GitHubConnectError ? error.connectionStatus : undefined;
        return { ...failureOf(error), ...(status && { status }) };
      }
    }),
    channels.handle(githubChannels.githubConnectPat, (_sender, token) =>
      change(github.connectPat(token)),
    ),
    channels.handle(githubChannels.githubCreatePat, () => done(github.createPat())),
    channels.handle(githubChannels.githubSelect, (_sender, method) =>
      change(github.select(method)),
    ),
    channels.handle(githubChannels.githubSelectSourceProvider, (_sender, provider) =>
      done(github.selectSourceProvider(provider)),
    ),
    channels.handle(githubChannels.githubDisconnect, (_sender, method) =>
      change(github.disconnect(method)),
    ),
    channels.handle(githubChannels.githubCancel, () => {
      github.cancel();
      return { success: true as const };
    }),
    channels.handle(githubChannels.githubManageRepositories, () =>
      done(github.manageRepositories()),
    ),
    github.cancel,
  );
  return cleanUps.run;
}
