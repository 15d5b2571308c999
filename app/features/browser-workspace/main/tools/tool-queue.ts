/**
 * Runs tool calls in order. Calls for the same tab run one after another, and calls for different tabs at the same
 * time. A call for a whole workspace waits for all earlier calls, and all later calls wait for it. Workspaces don't
 * wait for each other.
 */
export class ToolQueue {
  /** The last call of each tab, by workspace ID and tab ID. Calls for the whole workspace have an empty tab ID. */
  private readonly tails = new Map<string, Map<string, Promise<unknown>>>();

  /** Queues the operation. When its turn comes, calls it with the time it spent waiting. */
  run<Result>(
    workspaceId: string,
    tabId: string | undefined,
    operation: (waitedMs: number) => Promise<Result>,
  ): Promise<Result> {
    const tails = this.tails.get(workspaceId) ?? new Map<string, Promise<unknown>>();
    this.tails.set(workspaceId, tails);
    const key = tabId ?? '';
    const previousCalls = tabId ? [tails.get(''), tails.get(tabId)] : [...tails.values()];
    const queuedAt = Date.now();
    const call = Promise.allSettled(previousCalls).then(() => operation(Date.now() - queuedAt));
    tails.set(key, call);
    const removeCall = () => {
      if (tails.get(key) === call) tails.delete(key);
      if (tails.size === 0 && this.tails.get(workspaceId) === tails) {
        this.tails.delete(workspaceId);
      }
    };
    call.then(removeCall, removeCall);
    return call;
  }
}
