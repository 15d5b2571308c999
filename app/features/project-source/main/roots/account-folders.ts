import { SharedFlights } from '../../../../../base/common/single-flight';
import type { ChannelRegistry } from '../../../../shell';
import {
  type DesktopProjectAuthorizationOptions,
  loadInitialProjectPaths,
} from './project-root-authorization';
import { createTrustFence } from './trust-fence';

export interface AccountFoldersOptions extends DesktopProjectAuthorizationOptions {
  /** After a start the user is greeted before there is a token; this settles when it has come. */
  restoreSignIn(): Promise<unknown>;
}

export interface AccountFolders {
  /** For each start of the agent runtime and each sign-in: all folders that it may work in. */
  load(): Promise<Iterable<string> | null>;
  /** Waits until the signed-in account's folders have been read; false when nobody could read them. */
  areKnown(): Promise<boolean>;
}

/** The folders that the account has on this computer: right after a start they are still being read. */
export function createAccountFolders(options: AccountFoldersOptions): AccountFolders {
  const { accountId, getAccessToken, restoreSignIn } = options;
  const loads = new SharedFlights<Iterable<string> | null>();
  let knownAccount: string | null = null;

  const load = () => {
    const account = accountId(getAccessToken());
    return loads.run(account ?? '', () => {
      const isWhole = createTrustFence(options);
      return loadInitialProjectPaths(options, () => {
        if (isWhole()) knownAccount = account;
      });
    });
  };
  return {
    load,
    async areKnown() {
      if (!getAccessToken()) await restoreSignIn().catch(() => {});
      const isKnown = () => knownAccount !== null && knownAccount === accountId(getAccessToken());
      if (!isKnown() && getAccessToken()) await load();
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
