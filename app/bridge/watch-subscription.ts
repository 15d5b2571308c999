import type { EventChannel, RequestChannel } from '../shared/channels/channel';
import type { IpcResult } from '../shared/ipc-result';
import { ask, type BridgeEndpoint, listen, type Unsubscribe } from './endpoint';

export interface WatchHandle {
  unsubscribe: Unsubscribe;
}

export interface WatchChannels<Subject, Event> {
  subscribe: RequestChannel<[subject: Subject], IpcResult<{ subscriptionId: string }>>;
  unsubscribe: RequestChannel<[subscriptionId: string], unknown>;
  changed: EventChannel<[event: Event]>;
}

/** The subscription's id, or the reason why there is none. */
export async function openSubscription<Subject>(
  endpoint: BridgeEndpoint,
  channel: WatchChannels<Subject, unknown>['subscribe'],
  subject: Subject,
  failure: string,
): Promise<string> {
  const answer = await ask(endpoint, channel, subject);
  if (answer?.success && answer.subscriptionId) return answer.subscriptionId;
  throw new Error((!answer?.success && answer?.error) || failure);
}

/** Listens to one subject of a channel that many subscriptions share. */
export async function watch<Subject, Event extends { subscriptionId: string }>(
  endpoint: BridgeEndpoint,
  channels: WatchChannels<Subject, Event>,
  subject: Subject,
  failure: string,
  onChange: (event: Event) => void,
): Promise<WatchHandle> {
  const subscriptionId = await openSubscription(endpoint, channels.subscribe, subject, failure);
  const stopListening = listen(endpoint, channels.changed, (event) => {
    if (event.subscriptionId === subscriptionId) onChange(event);
  });
  return {
    unsubscribe: () => {
      stopListening();
      ask(endpoint, channels.unsubscribe, subscriptionId).catch(() => {});
    },
  };
}
