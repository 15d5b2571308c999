import type { QueryClient } from '@tanstack/react-query';
import { authApi } from '../session/auth-api';
import { type ChannelSubscription, getRealtimeConnection } from './realtime-connection';
import { isWireRecord } from './realtime-event-type';

const CHANNEL_PREFIX = 'chat:catalog:';
/** The queries whose results depend on the service's product catalog: prices, credits and usage limits. */
const CATALOG_QUERIES = [['billing'], ['managed-inference-credits'], ['deployment-usage']];

const isCatalogChange = (data: unknown, environment: string): boolean =>
  isWireRecord(data) &&
  data.type === 'product_config_changed' &&
  data.environment === environment &&
  Number.isSafeInteger(data.generation) &&
  (data.generation as number) > 0;

/**
 * Reloads the data that depends on the product catalog whenever the catalog may have changed. Returns a function that
 * stops this.
 */
export function subscribeCatalogChannel(client: QueryClient): () => void {
  const connection = getRealtimeConnection();
  let hasStopped = false;
  let channel: string | null = null;
  let subscription: ChannelSubscription | null = null;

  const reloadCatalog = () => {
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
      if (isCatalogChange(data, environment)) reloadCatalog();
    });
    subscription.on('subscribed', reloadCatalog);
    subscription.subscribe();
  };

  const stopListening = connection.onReset(() => {
    subscription = null;
    if (channel) subscribe(channel);
  });
  const onVisible = () => {
    if (document.visibilityState === 'visible') reloadCatalog();
  };
  document.addEventListener('visibilitychange', onVisible);
  authApi.getCentrifugoToken().then(
    ({ catalog_channel: name }) => {
      if (name && !hasStopped) subscribe(name);
    },
    // Ignore a failed subscription: the data is also reloaded whenever the window becomes visible.
    () => {},
  );

  return () => {
    hasStopped = true;
    stopListening();
    unsubscribe();
    document.removeEventListener('visibilitychange', onVisible);
  };
}
