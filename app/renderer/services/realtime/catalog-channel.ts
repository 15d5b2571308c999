import type { QueryClient } from '@tanstack/react-query';
import { authApi } from '../session/auth-api';
import { type ChannelSubscription, getRealtimeConnection } from './realtime-connection';
import { isWireRecord } from './realtime-event-type';

const CHANNEL_PREFIX = 'chat:catalog:';
/** What the service's products decide: prices, credits, allowances. */
const CATALOG_QUERIES = [['billing'], ['managed-inference-credits'], ['deployment-usage']];

const isCatalogChange = (data: unknown, environment: string): boolean =>
  isWireRecord(data) &&
  data.type === 'product_config_changed' &&
  data.environment === environment &&
  Number.isSafeInteger(data.generation) &&
  (data.generation as number) > 0;

/** Reads the catalog again whenever it may have changed, until the returned function is called. */
export function subscribeCatalogChannel(client: QueryClient): () => void {
  const connection = getRealtimeConnection();
  let hasStopped = false;
  let channel: string | null = null;
  let subscription: ChannelSubscription | null = null;

  const readAgain = () => {
    for (const queryKey of CATALOG_QUERIES) {
      void client.cancelQueries({ queryKey }).then(() => {
        if (!hasStopped) void client.invalidateQueries({ queryKey });
      });
    }
  };
  const unsubscribe = () => {
    if (!subscription) return;
    subscription.removeAllListeners();
    subscription.unsubscribe();
    connection.removeSubscription(subscription);
    subscription = null;
  };
  const subscribe = (name: string) => {
    unsubscribe();
    channel = name;
    const environment = name.startsWith(CHANNEL_PREFIX) ? name.slice(CHANNEL_PREFIX.length) : name;
    subscription = connection.newSubscription(name);
    subscription.on('publication', ({ data }) => {
      if (isCatalogChange(data, environment)) readAgain();
    });
    subscription.on('subscribed', readAgain);
    subscription.subscribe();
  };

  const stopHearing = connection.onReset(() => {
    subscription = null;
    if (channel) subscribe(channel);
  });
  const onVisible = () => {
    if (document.visibilityState === 'visible') readAgain();
  };
  document.addEventListener('visibilitychange', onVisible);
  authApi.getCentrifugoToken().then(
    ({ catalog_channel: name }) => {
      if (name && !hasStopped) subscribe(name);
    },
    // Then the catalog is read again when the window comes back into view.
    () => {},
  );

  return () => {
    hasStopped = true;
    stopHearing();
    unsubscribe();
    document.removeEventListener('visibilitychange', onVisible);
  };
}
