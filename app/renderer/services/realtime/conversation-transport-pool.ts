import { ConversationRealtimeTransport } from './conversation-transport';

/** Views that show one conversation share its transport; it ends when the last one lets go. */
export class ConversationTransportPool {
  private readonly pool = new Map<string, ConversationRealtimeTransport>();
  private readonly retainCounts = new Map<string, number>();
  private readonly pendingClose = new Map<string, ReturnType<typeof setTimeout>>();
  private readonly resetListeners = new Set<() => void>();

  /** The key is the conversation's id, or the view's own while there is no conversation yet. */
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
    this.retainCounts.set(key, this.countOf(key) + 1);
  }

  release(key: string, transport: ConversationRealtimeTransport): void {
    if (this.pool.get(key) !== transport) return;
    const count = Math.max(0, this.countOf(key) - 1);
    this.retainCounts.set(key, count);
    if (count > 0 || this.pendingClose.has(key)) return;
    // A view that is only rebuilt takes it again in this very turn.
    const close = () => {
      this.pendingClose.delete(key);
      if (this.countOf(key) === 0) this.close(key);
    };
    this.pendingClose.set(key, setTimeout(close, 0));
  }

  /**
   * Works with the conversation's transport, after a reset with the new one. `begin` answers what ends
   * the work, and this what lets go of it all.
   */
  hold(key: string, begin: (transport: ConversationRealtimeTransport) => () => void): () => void {
    const take = () => {
      const transport = this.get(key);
      this.retain(key, transport);
      const end = begin(transport);
      return () => {
        end();
        this.release(key, transport);
      };
    };
    let letGo = take();
    const takeAnew = () => {
      letGo();
      letGo = take();
    };
    this.resetListeners.add(takeAnew);
    return () => {
      this.resetListeners.delete(takeAnew);
      letGo();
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

  private countOf(key: string): number {
    return this.retainCounts.get(key) ?? 0;
  }

  private cancelClose(key: string): void {
    clearTimeout(this.pendingClose.get(key));
    this.pendingClose.delete(key);
  }
}

export const conversationTransportPool = new ConversationTransportPool();
