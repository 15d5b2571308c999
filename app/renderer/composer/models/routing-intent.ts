import { readStored, windowStorage, writeStored } from '../../services/navigation/window-storage';

/** Whether an account's prompts go to the model of the user's choice, or of the service's. */
export type RoutingIntent = 'auto' | 'manual';

const keyOf = (accountId: string) => `vostrel.model-routing-intent.${accountId}`;

export const readRoutingIntent = (accountId: string): RoutingIntent =>
  readStored(windowStorage('localStorage'), keyOf(accountId)) === 'manual' ? 'manual' : 'auto';

type Follower = (intent: RoutingIntent) => void;
const followers = new Map<Follower, string>();

/** Hears of each choice of the account, wherever it is made. */
export function followRoutingIntent(accountId: string, follower: Follower): () => void {
  followers.set(follower, accountId);
  return () => void followers.delete(follower);
}

export function storeRoutingIntent(accountId: string, intent: RoutingIntent): void {
  writeStored(windowStorage('localStorage'), keyOf(accountId), intent);
  for (const [follower, followed] of followers) if (followed === accountId) follower(intent);
}

const shownKeyOf = (accountId: string) => `vostrel.model-routing-shown.${accountId}`;

/** Whether "Auto" stood in the composer last: accounts without it have the same intent. Null for a new one. */
export function wasAutoShown(accountId: string): boolean | null {
  const shown = readStored(windowStorage('localStorage'), shownKeyOf(accountId));
  return shown === null ? null : shown === 'auto';
}

export const storeAutoShown = (accountId: string, isShown: boolean): void =>
  writeStored(windowStorage('localStorage'), shownKeyOf(accountId), isShown ? 'auto' : 'model');
