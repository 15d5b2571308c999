/** Queues of operations. Operations with the same name run one after the other, in the order of the calls. */
export class KeyedQueue {
  private readonly last = new Map<string, Promise<void>>();

  run<Result>(name: string, operation: () => Promise<Result>): Promise<Result> {
    const result = (this.last.get(name) ?? Promise.resolve()).then(operation);
    const settled = result
      .then(
        () => {},
        () => {},
      )
      .then(() => {
        if (this.last.get(name) === settled) this.last.delete(name);
      });
    this.last.set(name, settled);
    return result;
  }
}
