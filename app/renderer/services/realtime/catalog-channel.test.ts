/*
 * Drives the catalog subscription through a fake realtime connection and counts the query
 * invalidations that each event causes. The fake records every channel it creates and keeps the
 * reset listener, so the test can publish messages and simulate a reset itself. The steps build on
 * each other: subscribe, publish, reset, change visibility, then stop.
 */
import { QueryClient } from '@tanstack/react-query';
import { afterEach, expect, it, vi } from 'vitest';
import { stubCloudService } from '../cloud/service-fixture';
import { subscribeCatalogChannel } from './catalog-channel';
import { SimpleEventEmitter } from './simple-event-emitter';

class Channel extends SimpleEventEmitter<{ publication: [{ data: unknown }]; subscribed: [] }> {
  subscribe() {}
  unsubscribe() {}
}

/**
 * Vitest moves `vi.mock` above the imports, so the state that its factory uses must be hoisted
 * too.
 */
const connection = vi.hoisted(() => ({
  channels: [] as { name: string; channel: unknown }[],
  reset: () => {},
}));
vi.mock('./realtime-connection', () => ({
  getRealtimeConnection: () => ({
    newSubscription(name: string) {
      const channel = new Channel();
      connection.channels.push({ name, channel });
      return channel;
    },
    removeSubscription() {},
    onReset(listener: () => void) {
      connection.reset = listener;
      return () => {};
    },
  }),
}));

afterEach(() => vi.unstubAllGlobals());

it('subscribeCatalogChannel reloads prices, credits and limits when they may have changed', async () => {
  stubCloudService(() => ({ token: 't', catalog_channel: 'chat:catalog:production' }));
  const client = new QueryClient();
  const invalidated: unknown[] = [];
  vi.spyOn(client, 'invalidateQueries').mockImplementation(async (filters) => {
    invalidated.push(filters?.queryKey?.[0]);
  });
  // Each reload first awaits `cancelQueries`, so the count is read only after a timer has let
  // those promises settle. The array is emptied in place because the spy keeps pushing to the same
  // one.
  const countReloadsAfter = async (act: () => void) => {
    invalidated.length = 0;
    act();
    await new Promise((resolve) => setTimeout(resolve));
    return invalidated.length;
  };
  const getLatestChannel = () => connection.channels.at(-1)?.channel as Channel;
  const change = { type: 'product_config_changed', environment: 'production', generation: 7 };
  const publish = (data: object) =>
    countReloadsAfter(() => getLatestChannel().emit('publication', { data }));

  const stop = subscribeCatalogChannel(client);
  // The channel name arrives with the token, hence asynchronously; nothing can be published before
  // that.
  await vi.waitFor(() => expect(connection.channels).toHaveLength(1));
  expect(await publish(change)).toBe(3);
  expect(invalidated).toEqual(['billing', 'managed-inference-credits', 'deployment-usage']);
  // Each case spoils one field of a valid change: 0 is not positive, '7' is not a number, and
  // 'test' is not the environment in the channel name.
  for (const other of [{ generation: 0 }, { generation: '7' }, { environment: 'test' }]) {
    expect(await publish({ ...change, ...other })).toBe(0);
  }

  // A reset must subscribe again under the same name, so the list now holds two channels.
  connection.reset();
  expect(connection.channels.map(({ name }) => name)).toEqual([
    'chat:catalog:production',
    'chat:catalog:production',
  ]);
  expect(await countReloadsAfter(() => getLatestChannel().emit('subscribed'))).toBe(3);
  expect(await countReloadsAfter(() => document.dispatchEvent(new Event('visibilitychange')))).toBe(
    3,
  );
  stop();
  expect(await countReloadsAfter(() => document.dispatchEvent(new Event('visibilitychange')))).toBe(
    0,
  );
});
