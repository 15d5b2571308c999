import type { EventChannel, MessageChannel, RequestChannel } from '../shared/channels/channel';

export type Unsubscribe = () => void;

/** The connection from the window to the main process. Only the bridge script has access to it. */
export interface BridgeEndpoint {
  request(channel: string, ...args: unknown[]): Promise<unknown>;
  message(channel: string, ...args: unknown[]): void;
  /** Calls the listener with the arguments of each event, in the order in which the events were sent. */
  subscribe(channel: string, listener: (...args: unknown[]) => void): Unsubscribe;
}

export function sendRequest<Args extends readonly unknown[], Answer>(
  endpoint: BridgeEndpoint,
  channel: RequestChannel<Args, Answer>,
  ...args: Args
): Promise<Answer> {
  return endpoint.request(channel.name, ...args) as Promise<Answer>;
}

export function sendMessage<Args extends readonly unknown[]>(
  endpoint: BridgeEndpoint,
  channel: MessageChannel<Args>,
  ...args: Args
): void {
  endpoint.message(channel.name, ...args);
}

export function subscribeToEvent<Args extends readonly unknown[]>(
  endpoint: BridgeEndpoint,
  channel: EventChannel<Args>,
  listener: (...args: Args) => void,
): Unsubscribe {
  return endpoint.subscribe(channel.name, (...args) =>
    listener(...(args.slice(0, channel.argumentCount) as unknown as Args)),
  );
}
