import type { EventChannel, RequestChannel } from '../shared/channels/channel';
import type { IpcResult } from '../shared/ipc-result';
import { type BridgeEndpoint, sendRequest, subscribeToEvent, type Unsubscribe } from './endpoint';

export interface WatchHandle {
  unsubscribe: Unsubscribe;
}

export interface WatchChannels<Subject, Event> {
  subscribe: RequestChannel<[subject: Subject], IpcResult<{ subscriptionId: string }>>;
  unsubscribe: RequestChannel<[subscriptionId: string], unknown>;
  changed: EventChannel<[event: Event]>;
}

/**
 * Subscribes to the changes of a subject, such as a file, and returns the id of the subscription. If the main process
 * refuses, rejects with its error message, or with `defaultErrorMessage` if it has sent none.
 */
export async function subscribeAndGetSubscriptionId<Subject>(
  endpoint: BridgeEndpoint,
  subscribeChannel: WatchChannels<Subject, unknown>['subscribe'],
  watchedSubject: Subject,
  defaultErrorMessage: string,
): Promise<string> {
  const response = await sendRequest(endpoint, subscribeChannel, watchedSubject);
  if (response?.success && response.subscriptionId) return response.subscriptionId;
  throw new Error((!response?.success && response?.error) || defaultErrorMessage);
}

/**
 * Calls the listener for each change of one subject, such as a file. Changes of other subjects arrive in the same event
 * channel, and are ignored.
 */
export async function watch<Subject, Event extends { subscriptionId: string }>(
  endpoint: BridgeEndpoint,
  channels: WatchChannels<Subject, Event>,
  subject: Subject,
  fallbackMessage: string,
  onChange: (event: Event) => void,
): Promise<WatchHandle> {
  const subscriptionId = await subscribeAndGetSubscriptionId(
    endpoint,
    channels.subscribe,
    subject,
    fallbackMessage,
  );
  const stopListening = subscribeToEvent(endpoint, channels.changed, (event) => {
    if (event.subscriptionId === subscriptionId) onChange(event);
  });
  return {
    unsubscribe: () => {
      stopListening();
      sendRequest(endpoint, channels.unsubscribe, subscriptionId).catch(() => {});
    },
  };
}
