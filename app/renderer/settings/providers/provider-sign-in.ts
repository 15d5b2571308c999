import { wait } from '../../services/cloud/wait';
import { createSnapshotStore } from '../../services/snapshot-store';

export interface SignInStatus {
  connected: boolean;
  /** Why the connected account is of no use. */
  connectionError?: string;
}

export type SignInOperation = 'connect' | 'disconnect' | 'recheck';

export interface SignInState<Status> {
  /** Of the newest operation: the answers of older ones change nothing. */
  number: number;
  busy: SignInOperation | null;
  error: string | null;
  /** Null before the first answer. */
  status: Status | null;
  /** The last question for it failed. */
  isUnavailable: boolean;
}

export type SignInFamily<Status> = Record<
  'status' | 'connect' | 'disconnect',
  () => Promise<Status>
>;

export interface ProviderSignInOptions {
  /** As the console names it: "Codex OAuth". */
  name: string;
  /** What the user reads after giving up. */
  cancelled: string;
  /** "finish" is what follows a sign-in that was heard of before its own answer. */
  describeFailure(step: SignInOperation | 'finish', failure: unknown): string;
  /** Before each further question for the status. */
  retryDelays?: readonly number[];
  /** Calls back whenever the status may be another one. */
  listen?(read: () => void): () => void;
}

/** The connection with one provider's account, as its row shows and changes it. */
export function createProviderSignIn<Status extends SignInStatus>(
  family: SignInFamily<Status>,
  options: ProviderSignInOptions,
  onChanged: () => Promise<unknown>,
) {
  const { name, cancelled, describeFailure, retryDelays = [], listen } = options;
  let reads = 0;
  const { getSnapshot, publish, subscribe } = createSnapshotStore<SignInState<Status>>(
    { number: 0, busy: null, error: null, status: null, isUnavailable: false },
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
    publish((held) => ({ ...held, ...changes }));

  /** Makes void whatever still runs. */
  function begin(busy: SignInOperation | null): () => boolean {
    const number = getSnapshot().number + 1;
    reads++;
    change({ number, busy, error: null });
    return () => getSnapshot().number === number;
  }

  async function read(): Promise<void> {
    const own = ++reads;
    for (const delay of [...retryDelays, null]) {
      try {
        const status = await family.status();
        if (own === reads) await take(status);
        return;
      } catch (failure) {
        if (own !== reads) return;
        console.warn(`[${name.replace(' ', '')}Control] Failed to read ${name} status:`, failure);
        change({ isUnavailable: true });
      }
      if (delay === null) return;
      await wait(delay);
      if (own !== reads) return;
    }
  }

  async function take(status: Status): Promise<void> {
    change({ status, isUnavailable: false });
    const isConnected = status.connected && !status.connectionError;
    if (getSnapshot().busy !== 'connect' || !isConnected) return;
    const isNewest = begin(null);
    await onChanged().catch((failure) => {
      if (isNewest()) change({ error: describeFailure('finish', failure) });
    });
  }

  async function operate(
    operation: SignInOperation,
    ask: () => Promise<Status>,
    isCancel = false,
  ): Promise<void> {
    const isNewest = begin(operation);
    try {
      const status = await ask();
      if (!isNewest()) return;
      reads++;
      change({ status, isUnavailable: false, busy: null, error: isCancel ? cancelled : null });
      await onChanged();
    } catch (failure) {
      if (!isNewest()) return;
      change({ busy: null, error: isCancel ? cancelled : describeFailure(operation, failure) });
      // It may have come some way all the same.
      await read();
    }
  }

  const connect = () => operate('connect', family.connect);

  return {
    getSnapshot,
    subscribe,
    read,
    connect,
    recheck: () => operate('recheck', family.status),
    /** Connects, or undoes what is connected or under way. */
    async toggle(): Promise<void> {
      const { busy, status } = getSnapshot();
      const isConnected = status?.connected === true;
      if (busy === 'recheck') begin(null);
      else if (!busy && !isConnected) await connect();
      else await operate('disconnect', family.disconnect, busy === 'connect' && !isConnected);
    },
  };
}
