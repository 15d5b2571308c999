/** What the broker has to know of a prompt; the rest is between those who ask and answer. */
export interface BrokeredPrompt {
  requestId: string;
  conversationId?: string;
}

export interface PromptSnapshot<Prompt> {
  /** Of two snapshots the one with the higher revision is the newer. */
  revision: number;
  prompts: Prompt[];
}

export interface PermissionClaim<Prompt, Decision> {
  prompt: Prompt;
  /** For prompts that this process raised itself. */
  settleLocally?: (decision: Decision) => void | Promise<void>;
}

/** Held while an answer is on its way; a second answer finds the prompt taken. */
export interface PermissionReservation<Prompt, Decision> {
  claim: PermissionClaim<Prompt, Decision>;
  key: string;
  token: symbol;
}

export type ReserveResult<Prompt, Decision> =
  | { status: 'missing' | 'in_flight' }
  | { status: 'acquired'; reservation: PermissionReservation<Prompt, Decision> };

const permissionKey = (requestId: string, conversationId = '') => `${conversationId}\0${requestId}`;

/** All questions to the user that are open, each answered once. */
export class PermissionBroker<Prompt extends BrokeredPrompt, Decision> {
  private readonly pending = new Map<string, PermissionClaim<Prompt, Decision>>();
  private readonly reservations = new Map<string, symbol>();
  private readonly listeners = new Set<(snapshot: PromptSnapshot<Prompt>) => void>();
  private revision = 0;

  snapshot(): PromptSnapshot<Prompt> {
    const open = [...this.pending].filter(([key]) => !this.reservations.has(key));
    return { revision: this.revision, prompts: open.map(([, { prompt }]) => prompt) };
  }

  /** Hears the list as it is, and each later one. */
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

  /** The answer has arrived. The prompt left the list when it was reserved. */
  commit({ key, token }: PermissionReservation<Prompt, Decision>): boolean {
    if (this.reservations.get(key) !== token) return false;
    this.reservations.delete(key);
    return this.pending.delete(key);
  }

  /** The answer did not arrive: the user can give it again. False when the prompt is gone. */
  release({ key, token }: PermissionReservation<Prompt, Decision>): boolean {
    if (this.reservations.get(key) !== token) return false;
    this.reservations.delete(key);
    if (!this.pending.has(key)) return false;
    this.publish();
    return true;
  }

  /** Takes a prompt out that needs no answer any more. */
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

  /** The runtime that asked is gone, and nobody else may see or answer what it asked. */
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

  /** Who does not know the conversation gets the prompt only when there is no doubt which. */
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
