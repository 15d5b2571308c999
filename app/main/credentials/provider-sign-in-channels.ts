import { CleanUps } from '../../../base/common/clean-ups';
import type { RequestChannel } from '../../shared/channels/channel';
import type { ChannelRegistry, Unsubscribe } from '../../shell';

interface ProviderSignIn<Status> {
  connect(accountId: string): Promise<Status>;
  disconnect(accountId: string): Promise<Status>;
}

export interface ProviderSignInIpcOptions<Status> {
  /** The name of the sign-in method in messages, for example "OpenRouter OAuth". */
  signIn: string;
  getAccountId: () => string | null;
  service: ProviderSignIn<Status>;
  readStatus: (accountId: string) => Promise<Status>;
  notConnected: Status;
  /** Called after the account has been connected or disconnected, before the window receives the new status. */
  onChanged: (accountId: string) => Promise<void>;
}

/**
 * Handles the window's requests about the user's account at one AI provider: to connect it, to disconnect it, or to
 * read its status.
 */
export function setupProviderSignInIpc<Status>(
  channels: ChannelRegistry,
  requestChannels: Record<'status' | 'connect' | 'disconnect', RequestChannel<[], Status>>,
  options: ProviderSignInIpcOptions<Status>,
): Unsubscribe {
  const { signIn, getAccountId, service, readStatus, notConnected, onChanged } = options;
  const createChangeHandler = (name: 'connect' | 'disconnect') => async (): Promise<Status> => {
    const accountId = getAccountId()?.trim();
    if (!accountId) throw new Error(`An authenticated account is required for ${signIn}.`);
    const status = await service[name](accountId);
    await onChanged(accountId);
    // Doesn't return the status if another user has signed in to Vostrel in the meantime.
    return getAccountId()?.trim() === accountId ? status : notConnected;
  };
  const cleanUps = new CleanUps();
  cleanUps.add(
    channels.handle(requestChannels.status, async () => {
      const accountId = getAccountId()?.trim();
      return accountId ? readStatus(accountId) : notConnected;
    }),
    channels.handle(requestChannels.connect, createChangeHandler('connect')),
    channels.handle(requestChannels.disconnect, createChangeHandler('disconnect')),
  );
  return cleanUps.run;
}
