import { CleanUps } from '../../../../base/common/clean-ups';
import type { ConversationRealtimeTransport } from '../../services/realtime/conversation-transport';
import { waitUntilPageRendered } from '../../services/session/page-rendering';
import type { ChatController } from '../chat-controller';
import type { ConversationHandlers } from './conversation-events-binding';

type ConnectionStatus = ChatController['connectionStatus'];

const log = (message: string, conversationId?: string) =>
  console.info(`[useChatWebSocket] ${message}`, ...(conversationId ? [conversationId] : []));

/**
 * Manages a chat page's connection to its conversation. Reports the connection status, and tells the page when it may
 * have missed changes.
 */
export class ConversationConnection {
  private readonly cleanUps = new CleanUps();
  /**
   * The connection state that was last reported to the page. Null after a lost connection, so that the next state is
   * always reported.
   */
  private announced: 'connected' | 'waiting' | null = null;
  private isFollowed = true;

  constructor(
    private readonly transport: ConversationRealtimeTransport,
    private readonly conversationId: string,
    private readonly handlers: () => ConversationHandlers,
    private readonly onStatus: (status: ConnectionStatus) => void,
  ) {
    this.cleanUps.add(() => {
      this.isFollowed = false;
    });
    const on = (
      event: 'connect' | 'disconnect' | 'reconnecting' | 'reconnectFailed',
      listener: () => void,
    ) => {
      transport.on(event, listener);
      this.cleanUps.add(() => transport.off(event, listener));
    };
    on('connect', this.handleConnect);
    on('disconnect', () => this.handleConnectionLoss('disconnected', 'Disconnected'));
    on('reconnecting', () => this.handleConnectionLoss('reconnecting', 'Reconnecting...'));
    on('reconnectFailed', () => this.handleConnectionLoss('disconnected', 'Reconnect failed'));
    if (transport.isConnected()) this.handleConnect();
    else onStatus('disconnected');
  }

  close = this.cleanUps.run;

  /** Connects only after the page is visible, because handling the first events would delay the page. */
  async connect(): Promise<void> {
    const { transport, conversationId } = this;
    await waitUntilPageRendered();
    if (!this.isFollowed) return;
    log('Connecting', conversationId);
    await transport.connect(conversationId);
    if (this.isFollowed) this.announce(transport.isConnected() ? 'connected' : 'waiting');
  }

  private readonly handleConnect = (): void => {
    log('Connected');
    this.onStatus('connected');
    this.announce('connected');
  };

  private handleConnectionLoss(status: ConnectionStatus, what: string): void {
    this.handlers().onAnswerReset?.(this.conversationId);
    log(what);
    this.announced = null;
    this.onStatus(status);
  }

  private announce(state: 'connected' | 'waiting'): void {
    if (this.announced === 'connected' || this.announced === state) return;
    this.announced = state;
    const { conversationId } = this;
    this.handlers().onActorProjectionSignal?.({ conversationId, reason: 'subscription_started' });
  }
}
