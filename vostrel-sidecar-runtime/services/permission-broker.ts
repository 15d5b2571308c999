export interface BrokeredPrompt {
  requestId: string;
  conversationId?: string;
}

export interface PromptSnapshot<Prompt> {
  /** Increases with each change, so that the newer of two snapshots can be recognized. */
  revision: number;
  prompts: Prompt[];
}

export interface PermissionClaim<Prompt, Decision> {
  prompt: Prompt;
  /**
   * Called with the user's decision. Set only for prompts that the desktop has created itself. Decisions on all other
   * prompts are sent to the runtime.
   */
  settleLocally?: (decision: Decision) => void | Promise<void>;
}

/** Reserves a prompt for one caller while it sends the user's answer, so that no other caller can answer the prompt. */
export interface PermissionReservation<Prompt, Decision> {
  claim: PermissionClaim<Prompt, Decision>;
  key: string;
  token: symbol;
}

export type ReserveResult<Prompt, Decision> =
  | { status: 'missing' | 'in_flight' }
  | { status: 'acquired'; reservation: PermissionReservation<Prompt, Decision> };

const permissionKey = (requestId: string, conversationId = '') => `${conversationId}\0${requestId}`;

/** Keeps the permission prompts that the user hasn't answered yet, and ensures that each is answered only once. */
export class PermissionBroker<Prompt extends BrokeredPrompt, Decision> {
  private readonly pending = new Map<string, PermissionClaim<Prompt, Decision>>();
  private readonly reservations = new Map<string, symbol>();
  private readonly listeners = new Set<(snapshot: PromptSnapshot<Prompt>) => void>();
  private revision = 0;

  snapshot(): PromptSnapshot<Prompt> {
    const open = [...this.pending].filter(([key]) => !this.reservations.has(key));
    return { revision: this.revision, prompts: open.map(([, { prompt }]) => prompt) };
  }

  /**
   * Calls the listener immediately with the current prompts, and again after each change. Returns a function that
   * removes the listener.
   */
  subscribe(listener: (snapshot: PromptSnapshot<Prompt>) => void): () => void {
    this.listeners.add(listener);
    listener(this.snapshot());
    return () => this.listeners.delete(listener);
  }

  add(prompt: Prompt, settleLocally?: (decision: Decision) => void | Promise<void>): boolean {
    const key = permissionKey(prompt.requestId, prompt.conversationId);
    if (!prompt.requestId || this.pending.has(key)) return false;
    this.pending.set(key, { prompt: structuredClone(prompt), settleLocally });
    this.publish();
    return true;
  }

  reserve(requestId: string, conversationId?: string): ReserveResult<Prompt, Decision> {
    const key = this.resolve(requestId, conversationId);
    const claim = key === null ? undefined : this.pending.get(key);
    if (key === null || !claim) return { status: 'missing' };
    if (this.reservations.has(key)) return { status: 'in_flight' };
    const token = Symbol(key);
    this.reservations.set(key, token);
    this.publish();
    return { status: 'acquired', reservation: { claim, key, token } };
  }

  /**
   * Deletes a prompt after the user's answer has been delivered. Doesn't call the listeners, because `reserve` has
   * already removed the prompt from the list that they receive.
   */
  commit({ key, token }: PermissionReservation<Prompt, Decision>): boolean {
    if (this.reservations.get(key) !== token) return false;
    this.reservations.delete(key);
    return this.pending.delete(key);
  }

  /**
   * Makes a prompt available again after its answer couldn't be delivered. Returns false if the prompt no longer
   * exists.
   */
  release({ key, token }: PermissionReservation<Prompt, Decision>): boolean {
    if (this.reservations.get(key) !== token) return false;
    this.reservations.delete(key);
    if (!this.pending.has(key)) return false;
    this.publish();
    return true;
  }

  /** Removes a prompt from the pending prompts, and returns it. */
  claim(requestId: string, conversationId?: string): PermissionClaim<Prompt, Decision> | null {
    const key = this.resolve(requestId, conversationId);
    const claim = key === null ? undefined : this.pending.get(key);
    if (key === null || !claim) return null;
    this.remove([key]);
    return claim;
  }

  cancelAll(): PermissionClaim<Prompt, Decision>[] {
    const claims = [...this.pending.values()];
    this.remove([...this.pending.keys()]);
    return claims;
  }

  /**
   * Removes and returns the prompts that came from the runtime. They can't be answered after that runtime has ended.
   */
  dropRemote(): PermissionClaim<Prompt, Decision>[] {
    const remote = [...this.pending].filter(([, { settleLocally }]) => !settleLocally);
    this.remove(remote.map(([key]) => key));
    return remote.map(([, claim]) => claim);
  }

  private remove(keys: readonly string[]): void {
    if (keys.length === 0) return;
    for (const key of keys) {
      this.pending.delete(key);
      this.reservations.delete(key);
    }
    this.publish();
  }

  /**
   * Returns the key of a pending prompt. Without `conversationId`, the result is null if several prompts have the same
   * `requestId`.
   */
  private resolve(requestId: string, conversationId?: string): string | null {
    const exact = permissionKey(requestId, conversationId);
    if (this.pending.has(exact)) return exact;
    if (conversationId !== undefined) return null;
    const matching = [...this.pending].filter(([, { prompt }]) => prompt.requestId === requestId);
    return matching.length === 1 ? (matching[0]?.[0] ?? null) : null;
  }

  private publish(): void {
    this.revision += 1;
    const snapshot = this.snapshot();
    for (const listener of Array.from(this.listeners)) listener(snapshot);
  }
}
