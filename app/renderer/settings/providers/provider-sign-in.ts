import { wait } from '../../services/cloud/wait';
import { createSnapshotStore } from '../../services/snapshot-store';

export interface SignInStatus {
  connected: boolean;
  /** Why a connected account can't be used. */
  connectionError?: string;
}

export type SignInOperation = 'connect' | 'disconnect' | 'recheck';

export interface SignInState<Status> {
  /** The number of the latest operation, so that responses to earlier ones can be ignored. */
  number: number;
  busy: SignInOperation | null;
  error: string | null;
  /** The state of the connected account. Null until it has been loaded for the first time. */
  status: Status | null;
  /** Whether the last attempt to load the state of the connected account has failed. */
  hasStatusRequestFailed: boolean;
}

export type SignInRequests<Status> = Record<
  'status' | 'connect' | 'disconnect',
  () => Promise<Status>
>;

export interface ProviderSignInOptions {
  /** The name of the connection in console messages, such as "Codex OAuth". */
  name: string;
  cancelled: string;
  /**
   * Returns the error message for a failed operation. "finish" means that the user has signed in, but that a later step
   * has failed.
   */
  describeFailure(step: SignInOperation | 'finish', failure: unknown): string;
  /** The delays before further attempts to read the status after a failure. */
  retryDelays?: readonly number[];
  /** Calls `read` whenever the status may have changed. Returns a function that stops this. */
  listen?(read: () => void): () => void;
}

/** Manages the connection with the user's account at a provider. */
export function createProviderSignInStore<Status extends SignInStatus>(
  requests: SignInRequests<Status>,
  options: ProviderSignInOptions,
  onChanged: () => Promise<unknown>,
) {
  const { name, cancelled, describeFailure, retryDelays = [], listen } = options;
  let reads = 0;
  const { getSnapshot, publish, subscribe } = createSnapshotStore<SignInState<Status>>(
    { number: 0, busy: null, error: null, status: null, hasStatusRequestFailed: false },
    () => {
      void read();
      const stopListening = listen?.(() => void read());
      return () => {
        reads++;
        stopListening?.();
      };
    },
  );
  const change = (changes: Partial<SignInState<Status>>) =>
    publish((current) => ({ ...current, ...changes }));

  /**
   * Starts an operation. From now on, responses to earlier operations are ignored. Returns a function that tells
   * whether this operation is still the latest one.
   */
  function begin(busy: SignInOperation | null): () => boolean {
    const number = getSnapshot().number + 1;
    reads++;
    change({ number, busy, error: null });
    return () => getSnapshot().number === number;
  }

  async function read(): Promise<void> {
    const readNumber = ++reads;
    for (const delay of [...retryDelays, null]) {
      try {
        const status = await requests.status();
        if (readNumber === reads) await applyStatus(status);
        return;
      } catch (failure) {
        if (readNumber !== reads) return;
        console.warn(`[${name.replace(' ', '')}Control] Failed to read ${name} status:`, failure);
        change({ hasStatusRequestFailed: true });
      }
      if (delay === null) return;
      await wait(delay);
      if (readNumber !== reads) return;
    }
  }

  async function applyStatus(status: Status): Promise<void> {
    change({ status, hasStatusRequestFailed: false });
    const isConnected = status.connected && !status.connectionError;
    if (getSnapshot().busy !== 'connect' || !isConnected) return;
    const isNewest = begin(null);
    await onChanged().catch((failure) => {
      if (isNewest()) change({ error: describeFailure('finish', failure) });
    });
  }

  async function operate(
    operation: SignInOperation,
    request: () => Promise<Status>,
    isCancel = false,
  ): Promise<void> {
    const isNewest = begin(operation);
    try {
      const status = await request();
      if (!isNewest()) return;
      reads++;
      change({
        status,
        hasStatusRequestFailed: false,
        busy: null,
        error: isCancel ? cancelled : null,
      });
      await onChanged();
    } catch (failure) {
      if (!isNewest()) return;
      change({ busy: null, error: isCancel ? cancelled : describeFailure(operation, failure) });
      // The operation may have changed something before it failed, so the status is read again.
      await read();
    }
  }

  const connect = () => operate('connect', requests.connect);

  return {
    getSnapshot,
    subscribe,
    read,
    connect,
    recheck: () => operate('recheck', requests.status),
    /** Connects or disconnects the account. If an operation is running, cancels it. */
    async toggle(): Promise<void> {
      const { busy, status } = getSnapshot();
      const isConnected = status?.connected === true;
      if (busy === 'recheck') begin(null);
      else if (!busy && !isConnected) await connect();
      else await operate('disconnect', requests.disconnect, busy === 'connect' && !isConnected);
    },
  };
}
