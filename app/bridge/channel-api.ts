import type { EventChannel, RequestChannel } from '../shared/channels/channel';
import { type BridgeEndpoint, subscribeToEvent, type Unsubscribe } from './endpoint';

export type ChannelApi<Table> = {
  [Name in keyof Table]: Table[Name] extends RequestChannel<infer Args, infer Answer>
    ? (...args: Args) => Promise<Answer>
    : Table[Name] extends EventChannel<infer Args>
      ? (listener: (...args: Args) => void) => Unsubscribe
      : ChannelApi<Table[Name]>;
};

type AnyChannel = RequestChannel<readonly unknown[], unknown> | EventChannel<readonly unknown[]>;

const isChannel = (value: object): value is AnyChannel => 'kind' in value && 'name' in value;

/**
 * Creates an object with one function per channel in the table. For an event channel, the function adds a listener; for
 * any other channel, it sends a request. Nested tables become nested objects.
 */
export function buildChannelApi<Table extends object>(
  endpoint: BridgeEndpoint,
  channels: Table,
): ChannelApi<Table> {
  const members = Object.entries(channels).map(([name, channelOrTable]: [string, object]) => {
    if (!isChannel(channelOrTable)) return [name, buildChannelApi(endpoint, channelOrTable)];
    if (channelOrTable.kind === 'event') {
      return [name, (listener: () => void) => subscribeToEvent(endpoint, channelOrTable, listener)];
    }
    return [
      name,
      // Leaves out additional arguments, such as the event that a click handler passes to the function.
      (...args: unknown[]) =>
        endpoint.request(channelOrTable.name, ...args.slice(0, channelOrTable.argumentCount)),
    ];
  });
  return Object.fromEntries(members);
}
