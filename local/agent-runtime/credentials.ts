import { setTimeout as sleep } from 'node:timers/promises';
import { SIGN_IN_TOKEN } from '../../base/common/sign-in-tokens';

interface DeliveredCredentials {
  accessToken: string;
  accountId: string;
  /** API keys by provider name. */
  providerKeys: Record<string, string>;
  /** The accounts with which other coding agents on this computer are signed in, as detected by the desktop. */
  machineState: Record<string, unknown>;
  version: number;
}

const NONE: DeliveredCredentials = {
  accessToken: '',
  accountId: '',
  providerKeys: {},
  machineState: {},
  version: 0,
};

/** The minimum length of a secret. Shorter values could be ordinary words. */
const SHORTEST_SECRET = 8;
const REMEMBERED_SECRETS = 200;

/**
 * The credentials that the desktop has sent to this process. They are kept only in memory. `redact` removes them from
 * everything that leaves the process: the log, the event stream and the messages to the cloud service.
 */
export class Credentials {
  #current = NONE;
  readonly #secrets = new Set<string>();
  readonly #listeners = new Set<() => void>();

  get current(): DeliveredCredentials {
    return this.#current;
  }

  update(next: DeliveredCredentials): void {
    this.#current = next;
    for (const secret of [next.accessToken, ...Object.values(next.providerKeys)]) {
      this.addSecret(secret);
    }
    for (const listener of Array.from(this.#listeners)) listener();
  }

  /** Makes `redact` remove this text from now on. */
  addSecret = (secret: string): void => {
    if (secret.length < SHORTEST_SECRET) return;
    this.#secrets.delete(secret);
    this.#secrets.add(secret);
    for (const oldest of this.#secrets) {
      if (this.#secrets.size <= REMEMBERED_SECRETS) break;
      this.#secrets.delete(oldest);
    }
  };

  /** Waits for credentials that are newer than the given version. Returns false if none arrive in time. */
  async waitForNewerVersion(
    version: number,
    timeoutMs: number,
    signal?: AbortSignal,
  ): Promise<boolean> {
    if (this.#current.version > version) return true;
    const over = new AbortController();
    const stop = () => over.abort();
    const check = () => this.#current.version > version && stop();
    this.#listeners.add(check);
    signal?.addEventListener('abort', stop, { once: true });
    if (signal?.aborted) stop();
    await sleep(timeoutMs, undefined, { signal: over.signal, ref: false }).catch(() => {});
    this.#listeners.delete(check);
    signal?.removeEventListener('abort', stop);
    return this.#current.version > version;
  }

  redact(text: string): string {
    let clean = text;
    for (const secret of this.#secrets) {
      if (clean.includes(secret)) clean = clean.replaceAll(secret, '[redacted]');
    }
    // Also removes sign-in tokens that commands may print. This process doesn't know their values, because git gets its
    // token from the desktop application, and `gh` has its own.
    return clean.replace(SIGN_IN_TOKEN, '[redacted]');
  }
}
