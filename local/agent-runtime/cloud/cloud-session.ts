import { WebSocket } from 'ws';
import { getRetryDelayMs } from '../../../base/common/retry-delay';
import { closeIfUnresponsive } from '../../heartbeat';
import {
  type OpenTurn,
  RUNTIME_LINK_PATH,
  type RuntimeToService,
  type ServiceToRuntime,
} from '../../runtime-link';
import type { Credentials } from '../credentials';

export type SessionPhase =
  | 'unconfigured'
  | 'connecting'
  | 'registering'
  | 'ready'
  | 'reconnecting'
  | 'auth_required'
  | 'unavailable'
  | 'stopping';

export interface SessionState {
  phase: SessionPhase;
  reasonCode: string;
  retryable: boolean;
  attempt: number;
  nextRetryAt: string;
  lastReadyAt: string;
  runtimeId: string;
  generation: number;
}

export interface CloudSessionOptions {
  credentials: Credentials;
  proofDigest: string;
  /** Returns the turns for which this process is still responsible. */
  running(): OpenTurn[];
  /** Returns the IDs of the conversations with background tasks. */
  withTasks(): string[];
  onChange(): void;
  onMessage(message: ServiceToRuntime): void;
  requestCredentials(version: number): void;
}

const FIRST_DELAY_MS = 250;
const REPLACED = 4001;

function readMessage(data: unknown): ServiceToRuntime | null {
  try {
    const message = JSON.parse(String(data));
    return typeof message?.type === 'string' ? message : null;
  } catch {
    return null;
  }
}

/** The runtime's connection to the cloud service. Connects again after each interruption. */
export class CloudSession {
  readonly #options: CloudSessionOptions;
  #address: { apiBaseUrl: string; originRuntimeId: string } | null = null;
  #socket: WebSocket | null = null;
  #retry: NodeJS.Timeout | undefined;
  /** The version of the credentials that the cloud service has refused, or -1 if it has refused none. */
  #refusedVersion = -1;
  #accountId = '';
  #state: SessionState = {
    phase: 'unconfigured',
    reasonCode: '',
    retryable: false,
    attempt: 0,
    nextRetryAt: '',
    lastReadyAt: '',
    runtimeId: '',
    generation: 0,
  };

  constructor(options: CloudSessionOptions) {
    this.#options = options;
  }

  get state(): SessionState {
    return this.#state;
  }

  get ready(): boolean {
    return this.#state.phase === 'ready';
  }

  configure(apiBaseUrl: string, originRuntimeId: string): void {
    const isSameAddress =
      this.#address?.apiBaseUrl === apiBaseUrl && this.#address.originRuntimeId === originRuntimeId;
    this.#address = { apiBaseUrl, originRuntimeId };
    if (!isSameAddress) this.#close();
    this.applyNewCredentials();
  }

  /**
   * Connects with the new credentials. Keeps an open connection if only the token was renewed, but not if the account
   * has changed.
   */
  applyNewCredentials(): void {
    const { accountId, accessToken } = this.#options.credentials.current;
    if (accountId !== this.#accountId) this.#close();
    this.#accountId = accountId;
    if (this.#address && accessToken && !this.#socket) this.#connect();
  }

  retryNow(): void {
    if (!this.#socket) this.#connect();
  }

  send(message: RuntimeToService): boolean {
    if (!this.ready || this.#socket?.readyState !== WebSocket.OPEN) return false;
    this.#socket.send(this.#options.credentials.redact(JSON.stringify(message)));
    return true;
  }

  stop(): void {
    this.#change({ phase: 'stopping', retryable: false, nextRetryAt: '' });
    this.#close();
  }

  #change(change: Partial<SessionState>): void {
    this.#state = { ...this.#state, ...change };
    this.#options.onChange();
  }

  #close(): void {
    clearTimeout(this.#retry);
    const socket = this.#socket;
    this.#socket = null;
    socket?.close();
  }

  #connect(): void {
    if (!this.#address || this.#state.phase === 'stopping') return;
    this.#close();
    const { apiBaseUrl, originRuntimeId } = this.#address;
    const { accessToken, version } = this.#options.credentials.current;
    const url = new URL(apiBaseUrl.replace(/\/+$/, '') + RUNTIME_LINK_PATH);
    url.protocol = url.protocol === 'https:' ? 'wss:' : 'ws:';
    const socket = new WebSocket(url, {
      headers: { Authorization: `Bearer ${accessToken}` },
      handshakeTimeout: 10_000,
      maxPayload: 256 * 1024 * 1024,
    });
    this.#socket = socket;
    const isCurrent = () => this.#socket === socket;
    this.#change({
      phase: this.#state.lastReadyAt ? 'reconnecting' : 'connecting',
      reasonCode: '',
      retryable: true,
      attempt: this.#state.attempt + 1,
      nextRetryAt: '',
    });

    closeIfUnresponsive(socket);
    socket.on('open', () => {
      if (!isCurrent()) return;
      this.#change({ phase: 'registering' });
      const register: RuntimeToService = {
        type: 'register',
        origin_runtime_id: originRuntimeId,
        running: this.#options.running(),
        with_tasks: this.#options.withTasks(),
        proof_digest: this.#options.proofDigest,
      };
      socket.send(JSON.stringify(register));
    });
    socket.on('message', (data) => {
      const message = readMessage(data);
      if (!isCurrent() || !message) return;
      if (message.type === 'registered') {
        this.#refusedVersion = -1;
        this.#change({
          phase: 'ready',
          attempt: 0,
          lastReadyAt: new Date().toISOString(),
          runtimeId: message.runtime_id,
          generation: message.generation,
        });
      }
      this.#options.onMessage(message);
    });
    socket.on('unexpected-response', (_, response) => {
      response.resume();
      if (!isCurrent()) return;
      if (response.statusCode === 401) this.#handleRefusedToken(version);
      else this.#reconnectLater('service_unavailable');
    });
    // Ignores the error, because the `close` event follows and handles it.
    socket.on('error', () => {});
    socket.on('close', (code) => {
      if (!isCurrent()) return;
      // Doesn't reconnect if another process of the same desktop has replaced this one. Otherwise, the two would keep
      // replacing each other.
      if (code !== REPLACED) this.#reconnectLater('connection_lost');
      else {
        this.#close();
        this.#change({ phase: 'unavailable', reasonCode: 'runtime_replaced', retryable: false });
      }
    });
  }

  /**
   * Handles a token that the cloud service has refused. `version` is the version of the credentials with this token.
   */
  #handleRefusedToken(version: number): void {
    this.#close();
    if (this.#options.credentials.current.version > version) {
      // The token was renewed during this attempt, which used the old one. Connects again at once with the new token.
      this.#connect();
      return;
    }
    const wasRenewed = this.#refusedVersion >= 0 && version > this.#refusedVersion;
    this.#refusedVersion = version;
    this.#change({
      phase: wasRenewed ? 'auth_required' : 'reconnecting',
      reasonCode: wasRenewed ? 'auth_required' : 'credential_refresh_pending',
      retryable: !wasRenewed,
    });
    this.#options.requestCredentials(version);
  }

  #reconnectLater(reasonCode: string): void {
    this.#close();
    const { attempt } = this.#state;
    // Most interruptions are very short, so the first attempts follow quickly.
    const delay = Math.min(FIRST_DELAY_MS * 2 ** (attempt - 1), getRetryDelayMs(attempt));
    this.#retry = setTimeout(() => this.#connect(), delay);
    this.#change({
      phase: this.#state.lastReadyAt ? 'reconnecting' : 'unavailable',
      reasonCode,
      retryable: true,
      nextRetryAt: new Date(Date.now() + delay).toISOString(),
    });
  }
}
