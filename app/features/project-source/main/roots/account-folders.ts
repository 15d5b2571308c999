import { getErrorMessage } from '../../../../../base/common/message-of';
import { SharedFlights } from '../../../../../base/common/single-flight';
import type { ChannelRegistry } from '../../../../shell';
import {
  type DesktopProjectAuthorizationOptions,
  getTrustedProjectFolders,
  loadInitialProjectPaths,
} from './project-root-authorization';
import { createFolderTrustCheck } from './trust-check';

export interface AccountFoldersOptions extends DesktopProjectAuthorizationOptions {
  /** Waits for the access token to be restored. After launch, the window is usable before the token is available. */
  restoreSignIn(): Promise<unknown>;
}

export interface AccountFolderLoader {
  /** Returns all folders in which the agent runtime may work. Throws if the list was never read completely. */
  load(): Promise<Iterable<string>>;
  /** Waits until the signed-in account's folders have been read. Returns false if they couldn't be read. */
  waitUntilLoaded(): Promise<boolean>;
}

/** Loads the account's folders on this computer, and lets other code wait until they are known. */
export function createAccountFolderLoader(options: AccountFoldersOptions): AccountFolderLoader {
  const { accountId, getAccessToken, restoreSignIn } = options;
  const loads = new SharedFlights<Iterable<string>>();
  let knownAccount: string | null = null;
  const isKnown = () => knownAccount !== null && knownAccount === accountId(getAccessToken());

  const readFolders = async () => {
    const account = accountId(getAccessToken());
    const isCurrent = createFolderTrustCheck(options);
    const paths = await loadInitialProjectPaths(options);
    if (!paths || !isCurrent()) {
      throw new Error(
        'The account or its projects changed while the list of projects was loading.',
      );
    }
    knownAccount = account;
    return paths;
  };
  /** Reads the folders. If that fails, returns the ones that were read before. */
  const readOrReuseFolders = async () => {
    try {
      return await readFolders();
    } catch (error) {
      console.error(
        '[Backend] Failed to read the folders of all projects:',
        getErrorMessage(error),
      );
      if (isKnown()) return getTrustedProjectFolders(options.registry);
      throw error;
    }
  };
  const load = () => loads.run(accountId(getAccessToken()) ?? '', readOrReuseFolders);
  return {
    load,
    async waitUntilLoaded() {
      if (!getAccessToken()) await restoreSignIn().catch(() => {});
      if (!isKnown() && getAccessToken()) await load().catch(() => {});
      return isKnown();
    },
  };
}

/**
 * Returns a channel registry whose handlers wait until the account's folders are known. Without this wait, requests
 * right after the application's start would be refused.
 */
export function delayRequestsUntilProjectFoldersAreLoaded(
  channels: ChannelRegistry,
  { waitUntilLoaded }: Pick<AccountFolderLoader, 'waitUntilLoaded'>,
): ChannelRegistry {
  return {
    handleSynchronous: (...channel) => channels.handleSynchronous(...channel),
    listen: (...channel) => channels.listen(...channel),
    handle: (channel, handler) =>
      channels.handle(channel, async (sender, ...args) => {
        await waitUntilLoaded();
        return handler(sender, ...args);
      }),
  };
}
