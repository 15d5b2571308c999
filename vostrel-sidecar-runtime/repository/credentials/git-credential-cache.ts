import { SharedFlights } from '../../../base/common/single-flight';
import { RepositoryFailure } from '../repository-failure';

export interface GitCredential {
  username: string;
  password: string;
  /** When the credential expires, in milliseconds on the monotonic clock that the cache uses. */
  expiresAtMonotonic: number;
  expiresAtUnixSeconds?: number;
}

const RENEWED_BEFORE_MS = 30_000;
const LEAST_VALIDITY_MS = 1000;
const LONGEST_PASSWORD = 8192;

/**
 * Returns whether git can use the credential. Git reads the response line by line, so a line break in the password
 * would begin another field.
 */
const isUsable = (
  { username, password, expiresAtMonotonic, expiresAtUnixSeconds }: GitCredential,
  now: number,
): boolean =>
  Number.isFinite(expiresAtMonotonic) &&
  expiresAtMonotonic > now + LEAST_VALIDITY_MS &&
  /^[\w-]+$/.test(username) &&
  password.length > 0 &&
  !/[\r\n\0]/.test(password) &&
  Buffer.byteLength(password) <= LONGEST_PASSWORD &&
  (expiresAtUnixSeconds === undefined ||
    (Number.isSafeInteger(expiresAtUnixSeconds) && expiresAtUnixSeconds >= 1));

const changed = () =>
  new RepositoryFailure('EXECUTION_UNAVAILABLE', 'Git credential context changed.');

/**
 * Caches a git credential until shortly before it expires. Concurrent reads share one request for a new credential.
 */
export class GitCredentialCache {
  private cached: GitCredential | null = null;
  private readonly flights = new SharedFlights<GitCredential>();
  /**
   * Increased by each call of `clear`. Credentials that were requested before the call are discarded when they arrive.
   */
  private clearCount = 0;
  private isClosed = false;

  constructor(
    private readonly supply: () => Promise<GitCredential>,
    private readonly now: () => number,
  ) {}

  clear(): void {
    this.cached = null;
    this.clearCount += 1;
  }

  close(): void {
    this.isClosed = true;
    this.clear();
  }

  async read(): Promise<GitCredential> {
    if (this.isClosed) {
      throw new RepositoryFailure('EXECUTION_UNAVAILABLE', 'Git credential context closed.');
    }
    const { cached, clearCount } = this;
    if (cached && this.now() < cached.expiresAtMonotonic - RENEWED_BEFORE_MS) return cached;
    const credential = await this.flights.run(String(clearCount), this.supply);
    if (this.clearCount !== clearCount) throw changed();
    if (!isUsable(credential, this.now())) {
      this.clear();
      const message = 'The provider credential is unavailable.';
      throw new RepositoryFailure('AUTHENTICATION_REQUIRED', message);
    }
    this.cached = credential;
    return credential;
  }
}
