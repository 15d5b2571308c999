import { type BridgeEndpoint, sendRequest, subscribeToEvent } from '../../../bridge/endpoint';
import {
  subscribeAndGetSubscriptionId,
  type WatchHandle,
} from '../../../bridge/watch-subscription';
import { PROJECT_SOURCE_IPC } from '../contract';
import type { GitActionViewEvent, GitActionViewRequest } from '../contract/git-actions';

/** A checkout's git state, and the record of the conversation that uses the checkout. */
export type GitActionViewUpdate = Omit<GitActionViewEvent, 'subscriptionId'>;

/**
 * Subscribes to changes of a checkout's git state. The first event can arrive before the response with the
 * subscription's ID, so events are collected until the ID is known, and then filtered by it.
 */
export async function subscribeGitActionView(
  endpoint: BridgeEndpoint,
  request: GitActionViewRequest,
  onChange: (view: GitActionViewUpdate) => void,
): Promise<WatchHandle> {
  let ownId: string | null = null;
  let early: GitActionViewEvent[] = [];

  const deliver = ({ subscriptionId, ...view }: GitActionViewEvent) => {
    if (subscriptionId === ownId) onChange(view);
  };
  const stopListening = subscribeToEvent(
    endpoint,
    PROJECT_SOURCE_IPC.gitActionViewEvent,
    (event) => {
      if (ownId === null) early.push(event);
      else deliver(event);
    },
  );

  try {
    ownId = await subscribeAndGetSubscriptionId(
      endpoint,
      PROJECT_SOURCE_IPC.gitActionViewSubscribe,
      request,
      'Failed to subscribe to Git action state.',
    );
  } catch (error) {
    stopListening();
    throw error;
  }
  const waiting = early;
  early = [];
  waiting.forEach(deliver);

  const subscriptionId = ownId;
  return {
    unsubscribe: () => {
      stopListening();
      sendRequest(endpoint, PROJECT_SOURCE_IPC.gitActionViewUnsubscribe, subscriptionId).catch(
        () => {},
      );
    },
  };
}
