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

export function buildChannelApi<Table extends object>(
  endpoint: BridgeEndpoint,
  channels: Table,
): ChannelApi<Table> {
  const members = Object.entries(channels).map(([name, entry]: [string, object]) => {
    if (!isChannel(entry)) return [name, buildChannelApi(endpoint, entry)];
    if (entry.kind === 'event') {
      return [name, (listener: () => void) => subscribeToEvent(endpoint, entry, listener)];
    }
    return [
      name,
      (...args: unknown[]) => endpoint.request(entry.name, ...args.slice(0, entry.argumentCount)),
    ];
  });
  return Object.fromEntries(members);
}
