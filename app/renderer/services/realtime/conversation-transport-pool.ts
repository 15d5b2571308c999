import { ConversationRealtimeTransport } from './conversation-transport';

/**
 * Lets all components that show the same chat share one transport for realtime events. When no component uses a
 * transport anymore, closes it.
 */
export class ConversationTransportPool {
  private readonly pool = new Map<string, ConversationRealtimeTransport>();
  private readonly retainCounts = new Map<string, number>();
  private readonly pendingClose = new Map<string, ReturnType<typeof setTimeout>>();
  private readonly resetListeners = new Set<() => void>();

  /**
   * Returns the transport for a chat's realtime updates. `key` is the chat's ID or, before the chat is created, a
   * temporary ID.
   */
  get(key: string): ConversationRealtimeTransport {
    const pooled = this.pool.get(key);
    if (pooled) return pooled;
    const transport = new ConversationRealtimeTransport();
    this.pool.set(key, transport);
    return transport;
  }

  retain(key: string, transport: ConversationRealtimeTransport): void {
    if (this.pool.get(key) !== transport) return;
    this.cancelClose(key);
    this.retainCounts.set(key, this.getRetainCount(key) + 1);
  }

  release(key: string, transport: ConversationRealtimeTransport): void {
    if (this.pool.get(key) !== transport) return;
    const count = Math.max(0, this.getRetainCount(key) - 1);
    this.retainCounts.set(key, count);
    if (count > 0 || this.pendingClose.has(key)) return;
    // Closes the transport after a delay, because React may unmount a component and immediately mount it again.
    const close = () => {
      this.pendingClose.delete(key);
      if (this.getRetainCount(key) === 0) this.close(key);
    };
    this.pendingClose.set(key, setTimeout(close, 0));
  }

  /**
   * Gets the transport for the chat's realtime updates, and calls `setUp` with it. If the transport is replaced, calls
   * `setUp` again with the new one. Call the returned function to clean up and release the transport.
   */
  attach(key: string, setUp: (transport: ConversationRealtimeTransport) => () => void): () => void {
    const attach = () => {
      const transport = this.get(key);
      this.retain(key, transport);
      const cleanUp = setUp(transport);
      return () => {
        cleanUp();
        this.release(key, transport);
      };
    };
    let detach = attach();
    const reattach = () => {
      detach();
      detach = attach();
    };
    this.resetListeners.add(reattach);
    return () => {
      this.resetListeners.delete(reattach);
      detach();
    };
  }

  close(key: string): void {
    this.cancelClose(key);
    this.retainCounts.delete(key);
    const transport = this.pool.get(key);
    this.pool.delete(key);
    transport?.destroy();
  }

  reset(): void {
    for (const key of Array.from(this.pool.keys())) this.close(key);
    for (const listener of Array.from(this.resetListeners)) listener();
  }

  private getRetainCount(key: string): number {
    return this.retainCounts.get(key) ?? 0;
  }

  private cancelClose(key: string): void {
    clearTimeout(this.pendingClose.get(key));
    this.pendingClose.delete(key);
  }
}

export const conversationTransportPool = new ConversationTransportPool();
