/**
 * Calls on one tab run one after the other, and beside those on other tabs. A call on the whole
 * workspace waits for all before it, and all after it wait for it. Workspaces don't wait for each other.
 */
export class ToolQueue {
  /** The last call of each tab, or under an empty name of the workspace itself. */
  private readonly tails = new Map<string, Map<string, Promise<unknown>>>();

  /** The operation hears how long it has waited. */
  run<Result>(
    workspaceId: string,
    tabId: string | undefined,
    operation: (waitedMs: number) => Promise<Result>,
  ): Promise<Result> {
    const tails = this.tails.get(workspaceId) ?? new Map<string, Promise<unknown>>();
    this.tails.set(workspaceId, tails);
    const name = tabId ?? '';
    const before = tabId ? [tails.get(''), tails.get(tabId)] : [...tails.values()];
    const queuedAt = Date.now();
    const call = Promise.allSettled(before).then(() => operation(Date.now() - queuedAt));
    tails.set(name, call);
    const leave = () => {
      if (tails.get(name) === call) tails.delete(name);
      if (tails.size === 0 && this.tails.get(workspaceId) === tails) {
        this.tails.delete(workspaceId);
      }
    };
    call.then(leave, leave);
    return call;
  }
}
