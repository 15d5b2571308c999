import { Centrifuge, type Subscription } from 'centrifuge';
import { getAgentRuntimeApi } from '../platform/main-process';
import { apiFetch } from '../session/api-fetch';
import { logStructured } from '../session/structured-log';
import { windowSettings } from '../session/window-settings';
import { isWireRecord, type WireRecord } from './realtime-event-type';

/**
 * The maximum delay between attempts to reconnect. It is short, so that the window soon reconnects when the service is
 * back.
 */
const MAX_RECONNECT_DELAY_MS = 10_000;

/** The functions of a chat that the shared realtime connection calls, for example to pass on an event. */
export interface ConnectedConversation {
  isConnected(): boolean;
  handleRoutedEvent(event: WireRecord): void;
  handleOwnerReconnecting(attempt: number): void;
  handleOwnerDisconnected(): void;
  handleOwnerReset(): void;
}

export type ChannelSubscription = Subscription;

async function fetchRealtimeToken(): Promise<string> {
  const response = await apiFetch('/auth/centrifugo-token', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
  });
  if (!response.ok) throw new Error('Failed to fetch Centrifugo token');
  return ((await response.json()) as { token: string }).token;
}

function getErrorCode(error: unknown): string {
  const code = isWireRecord(error) ? error.code : undefined;
  if (typeof code === 'string' || typeof code === 'number') return String(code);
  return (error instanceof Error && error.name) || 'unknown';
}

const logTransportState = (record: object, level?: 'info' | 'warn' | 'error') =>
  logStructured('[Centrifugo] transport_state', record, level);

/** Manages the page's only realtime connection, which all channels share. */
export class RealtimeConnectionOwner {
  private client = this.createClient();
  private started = false;
  private reconnecting = false;
  private reconnectAttempt = 0;
  private readonly servicesByConversation = new Map<string, ConnectedConversation>();
  private readonly resetListeners = new Set<() => void>();

  constructor() {
    // Treats events of this computer's agent runtime like those of the cloud service, and passes them to their chats.
    getAgentRuntimeApi()?.sidecar?.onEvent?.((event) => this.routeRuntimeEvent(event));
  }

  bindIdentity(): void {
    this.ensureConnected();
  }

  unbindIdentity(): void {
    this.resetClient();
  }

  ensureConnected(): void {
    if (this.started) return;
    this.started = true;
    this.client.connect();
  }

  /**
   * Creates a subscription to a channel, and removes an earlier subscription to the same channel. The caller must add
   * its listeners and then call `subscribe`.
   */
  newSubscription(channel: string): ChannelSubscription {
    this.ensureConnected();
    this.client.removeSubscription(this.client.getSubscription(channel));
    return this.client.newSubscription(channel);
  }

  removeSubscription(subscription: ChannelSubscription): void {
    this.client.removeSubscription(subscription);
  }

  /** Calls the listener after `resetClient` has ended all subscriptions, so that the listener can subscribe again. */
  onReset(listener: () => void): () => void {
    this.resetListeners.add(listener);
    return () => {
      this.resetListeners.delete(listener);
    };
  }

  registerConversation(conversationId: string, service: ConnectedConversation): void {
    this.servicesByConversation.set(conversationId, service);
  }

  unregisterConversation(conversationId: string, service: ConnectedConversation): void {
    if (this.servicesByConversation.get(conversationId) === service) {
      this.servicesByConversation.delete(conversationId);
    }
  }

  /** Closes the connection and all subscriptions, so that the next user doesn't receive events of this account. */
  resetClient(): void {
    for (const service of this.services()) service.handleOwnerReset();
    this.servicesByConversation.clear();
    this.client.disconnect();
    this.client = this.createClient();
    this.started = false;
    this.endReconnecting();
    for (const listener of Array.from(this.resetListeners)) listener();
  }

  private services(): ConnectedConversation[] {
    return [...this.servicesByConversation.values()];
  }

  private endReconnecting(): void {
    this.reconnecting = false;
    this.reconnectAttempt = 0;
  }

  private routeRuntimeEvent(event: unknown): void {
    if (!isWireRecord(event) || typeof event.conversation_id !== 'string') return;
    this.servicesByConversation.get(event.conversation_id)?.handleRoutedEvent(event);
  }

  private createClient(): Centrifuge {
    const client = new Centrifuge(windowSettings.centrifugoWebsocketUrl, {
      getToken: fetchRealtimeToken,
      maxReconnectDelay: MAX_RECONNECT_DELAY_MS,
    });
    client.on('connecting', ({ code }) => this.handleConnecting(code));
    client.on('connected', ({ transport }) => {
      const status = this.reconnecting ? 'recovered' : 'connected';
      logTransportState({ status, retry_count: this.reconnectAttempt, transport });
      this.endReconnecting();
    });
    client.on('disconnected', ({ code }) => this.handleDisconnected(client, code));
    client.on('error', ({ type, error }) => {
      const facts = { error_type: type, error_code: getErrorCode(error) };
      logTransportState({ status: 'error', ...facts, retry_count: this.reconnectAttempt }, 'error');
    });
    return client;
  }

  private handleConnecting(code: number): void {
    const services = this.services();
    const facts = { transport_code: code, active_conversations: services.length };
    if (!this.reconnecting && !services.some((service) => service.isConnected())) {
      logTransportState({ status: 'connecting', ...facts });
      return;
    }
    this.reconnecting = true;
    this.reconnectAttempt++;
    const attempt = this.reconnectAttempt;
    logTransportState({ status: 'reconnecting', retry_count: attempt, ...facts }, 'warn');
    for (const service of services) service.handleOwnerReconnecting(attempt);
  }

  /** Called when the client has given up reconnecting. The next subscription opens a new connection. */
  private handleDisconnected(client: Centrifuge, code: number): void {
    const services = this.services();
    logTransportState(
      {
        status: 'offline',
        retry_count: this.reconnectAttempt,
        transport_code: code,
        active_conversations: services.length,
      },
      'warn',
    );
    if (client === this.client) this.started = false;
    this.endReconnecting();
    for (const service of services) service.handleOwnerDisconnected();
  }
}

let owner: RealtimeConnectionOwner | null = null;

export function getRealtimeConnection(): RealtimeConnectionOwner {
  owner ??= new RealtimeConnectionOwner();
  return owner;
}
