import { messageOf } from '../../../../../base/common/message-of';
import { SharedFlights } from '../../../../../base/common/single-flight';
import type { ChannelRegistry } from '../../../../shell';
import {
  type DesktopProjectAuthorizationOptions,
  livePaths,
  loadInitialProjectPaths,
} from './project-root-authorization';
import { createTrustFence } from './trust-fence';

export interface AccountFoldersOptions extends DesktopProjectAuthorizationOptions {
  /** After a start the user is greeted before there is a token; this settles when it has come. */
  restoreSignIn(): Promise<unknown>;
}

export interface AccountFolders {
  /**
   * For each start of the agent runtime: all folders that it may work in. It fails as long as they have
   * never been read as a whole, since an agent would deny having those that are missing.
   */
  load(): Promise<Iterable<string>>;
  /** Waits until the signed-in account's folders have been read; false when nobody could read them. */
  areKnown(): Promise<boolean>;
}

/** The folders that the account has on this computer: right after a start they are still being read. */
export function createAccountFolders(options: AccountFoldersOptions): AccountFolders {
  const { accountId, getAccessToken, restoreSignIn } = options;
  const loads = new SharedFlights<Iterable<string>>();
  let knownAccount: string | null = null;
  const isKnown = () => knownAccount !== null && knownAccount === accountId(getAccessToken());

  const readAll = async () => {
    const account = accountId(getAccessToken());
    const isWhole = createTrustFence(options);
    const paths = await loadInitialProjectPaths(options);
    if (!paths || !isWhole()) throw new Error('The projects of this computer are changing.');
    knownAccount = account;
    return paths;
  };
  const load = () =>
    loads.run(accountId(getAccessToken()) ?? '', () =>
      readAll().catch((error) => {
        console.error('[Backend] Failed to read the folders of all projects:', messageOf(error));
        if (isKnown()) return livePaths(options.registry);
        throw error;
      }),
    );
  return {
    load,
    async areKnown() {
      if (!getAccessToken()) await restoreSignIn().catch(() => {});
      if (!isKnown() && getAccessToken()) await load().catch(() => {});
      return isKnown();
    },
  };
}

/** For channels that ask whether a folder is trusted: no call is refused for coming too early. */
export function onceFoldersAreKnown(
  channels: ChannelRegistry,
  { areKnown }: Pick<AccountFolders, 'areKnown'>,
): ChannelRegistry {
  return {
    handleSynchronous: (...channel) => channels.handleSynchronous(...channel),
    listen: (...channel) => channels.listen(...channel),
    handle: (channel, handler) =>
      channels.handle(channel, async (sender, ...args) => {
        await areKnown();
        return handler(sender, ...args);
      }),
  };
}
