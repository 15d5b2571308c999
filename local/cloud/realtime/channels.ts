/*
 * Delivers published messages to the subscribers of named channels and keeps recent ones for
 * clients that reconnect. A message gets the next offset in its channel's log, is stored there,
 * and is then sent to the current subscribers. Subscriptions are recorded twice, in the
 * subscriber's own set and in the map by channel name, and both must change together. Logs outlive
 * their subscribers for a while, which makes recovery possible.
 */
import { createObjectThatStringifiesTo, stringifyWithCache } from '../json-cache';
import type { CloudContext } from '../service-module';
import { ChannelLog } from './channel-log';
import {
  createProtocolError,
  type HistoryRequest,
  ProtocolError,
  type SubscribeRequest,
} from './protocol';

/**
 * Counted from the latest message or subscription. A client that returns after its log was deleted
 * finds a log with a new epoch, so its recovery fails.
 */
const LOG_KEPT_FOR = 10 * 60_000;

/** A connection that receives the messages of its channels. */
export interface Subscriber {
  readonly channels: Set<string>;
  send(reply: object | string): void;
}

/** Manages the channels with their subscribers and latest messages. */
export function createRealtimeChannelManager({ now }: Pick<CloudContext, 'now'>) {
  const subscribers = new Map<string, Set<Subscriber>>();
  const logs = new Map<string, ChannelLog>();
  const sweep = setInterval(() => {
    for (const [name, log] of logs) {
      if (!subscribers.has(name) && now() - log.lastUsed > LOG_KEPT_FOR) logs.delete(name);
    }
  }, 60_000);
  // Keeps this timer from holding the process open on its own.
  sweep.unref();

  function logOf(name: string): ChannelLog {
    let log = logs.get(name);
    if (!log) {
      log = new ChannelLog(now());
      logs.set(name, log);
    }
    return log;
  }

  return {
    subscribe(subscriber: Subscriber, request: SubscribeRequest): object {
      const name = request.channel;
      if (subscriber.channels.has(name)) throw createProtocolError('alreadySubscribed');
      const log = logOf(name);
      log.lastUsed = now();
      // Null means either that no recovery was requested or that it failed. With a log at offset 5
      // and a client at offset 3, this holds messages 4 and 5. Nothing is awaited before the
      // subscriber is added, so no message can be published in between and get lost.
      const missed = request.recover ? log.since(request) : null;
      subscriber.channels.add(name);
      const others = subscribers.get(name) ?? new Set();
      subscribers.set(name, others.add(subscriber));
      return {
        recoverable: true,
        positioned: true,
        epoch: log.epoch,
        // The client increases this offset by one for each missed message in the response. If the response contains
        // such messages, the offset must therefore be the one that the client sent.
        offset: missed ? request.offset : log.offset,
        ...(request.recover ? { was_recovering: true, recovered: missed !== null } : {}),
        ...(missed ? { publications: missed } : {}),
      };
    },

    leave(subscriber: Subscriber, name: string): void {
      subscriber.channels.delete(name);
      const others = subscribers.get(name);
      others?.delete(subscriber);
      // Removes empty sets because the sweep treats a channel with an entry as still in use.
      if (others?.size === 0) subscribers.delete(name);
    },

    history(subscriber: Subscriber, request: HistoryRequest): object {
      if (!subscriber.channels.has(request.channel)) throw createProtocolError('permissionDenied');
      const log = logOf(request.channel);
      const publications = request.since ? log.since(request.since) : log.latest();
      if (!publications) throw new ProtocolError(112, 'unrecoverable position');
      const ordered = request.reverse ? [...publications].reverse() : publications;
      // A negative limit returns everything, while the default of 0 returns just the position.
      const count = request.limit < 0 ? ordered.length : request.limit;
      return { ...log.position, publications: ordered.slice(0, count) };
    },

    publish(name: string, data: Record<string, unknown>): void {
      const log = logOf(name);
      // The log raises its offset only in `append`, so the message's own offset is calculated in
      // advance. The two must match, or clients would recover from the wrong position.
      const publication = stringifyWithCache({ offset: log.offset + 1, data });
      const push = stringifyWithCache({
        push: { channel: name, pub: createObjectThatStringifiesTo(publication) },
      });
      log.append(publication, now());
      for (const subscriber of subscribers.get(name) ?? []) subscriber.send(push);
    },

    close: () => clearInterval(sweep),
  };
}

export type RealtimeChannelManager = ReturnType<typeof createRealtimeChannelManager>;
