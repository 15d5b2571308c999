import { setTimeout as sleep } from 'node:timers/promises';
import type { ManagedCustodyState } from '../../contract/custody';
import { SHOWN_FAILURES } from './backup-failures';
import { BackupEnd, type BackupInput, type BackupServices, runBackup } from './backup-run';
import type { Account } from './forge-custody-client';

export interface ForgeCustodyServiceOptions
  extends Omit<BackupServices, 'now' | 'wait'>,
    Partial<Pick<BackupServices, 'now' | 'wait'>> {
  getAuth: () => Account | null;
  onState: (projectId: string, state: ManagedCustodyState) => void;
  /** So far apart the backups of one project begin. */
  debounceMs?: number;
}

export type BackupPublishResult =
  | { success: true; expectedSha: string }
  | { success: false; code: 'VOSTREL_GIT_PUBLISH_FAILED'; error: string };

const IDLE: ManagedCustodyState = { kind: 'idle' };
const DEBOUNCE_MS = 2000;

const PUBLISH_FAILED: BackupPublishResult = {
  success: false,
  code: 'VOSTREL_GIT_PUBLISH_FAILED',
  error: 'Could not publish to Vostrel Git. Check your connection and click Publish again.',
};

/** What one account knows of one project's backups; another account never sees it. */
interface Known {
  state: ManagedCustodyState;
  lastBackedUpAt?: number;
  pushedTree?: string;
}

/** The backups of one project, one after the other. */
interface Queue {
  running: Promise<string | null> | null;
  /** Of all that was asked for meanwhile only the newest counts. */
  next: BackupInput | null;
  lastBegunAt: number;
}

/** Backs projects up to Vostrel Git, and says how that stands. */
export class ForgeCustodyService {
  private readonly known = new Map<string, Known>();
  private readonly queues = new Map<string, Queue>();
  private readonly services: BackupServices;

  constructor(private readonly options: ForgeCustodyServiceOptions) {
    this.services = { now: Date.now, wait: sleep, ...options };
  }

  stateFor(projectId: string): ManagedCustodyState {
    const account = this.options.getAuth();
    return account ? this.knownOf(account.accountId, projectId).state : IDLE;
  }

  /** Settles when the backup has ended, or another one will take this in. How it went is a state. */
  async requestBackup(input: BackupInput): Promise<void> {
    if (input.isCurrent && !input.isCurrent()) return;
    const queue = this.queueOf(input.projectId);
    if (queue.running) queue.next = input;
    else await this.begin(queue, input, false);
  }

  /** A backup for certain; answers the commit that the host has confirmed. */
  async publish(input: BackupInput): Promise<BackupPublishResult> {
    const queue = this.queueOf(input.projectId);
    while (queue.running) await queue.running;
    if (input.isCurrent && !input.isCurrent()) return PUBLISH_FAILED;
    const expectedSha = await this.begin(queue, input, true);
    return expectedSha ? { success: true, expectedSha } : PUBLISH_FAILED;
  }

  private knownOf(accountId: string, projectId: string): Known {
    const key = `${accountId}\0${projectId}`;
    const known = this.known.get(key) ?? { state: IDLE };
    this.known.set(key, known);
    return known;
  }

  private queueOf(projectId: string): Queue {
    const queue = this.queues.get(projectId) ?? {
      running: null,
      next: null,
      lastBegunAt: -Infinity,
    };
    this.queues.set(projectId, queue);
    return queue;
  }

  private begin(queue: Queue, input: BackupInput, isForced: boolean): Promise<string | null> {
    queue.next = input;
    queue.running = this.work(queue, isForced).finally(() => {
      queue.running = null;
    });
    return queue.running;
  }

  private async work(queue: Queue, isForced: boolean): Promise<string | null> {
    const { now, wait } = this.services;
    const rest = queue.lastBegunAt + (this.options.debounceMs ?? DEBOUNCE_MS) - now();
    if (rest > 0 && !isForced) await wait(rest);
    let sha: string | null = null;
    while (queue.next) {
      const input = queue.next;
      queue.next = null;
      queue.lastBegunAt = now();
      sha = await this.backUp(input, isForced);
    }
    return sha;
  }

  private async backUp(input: BackupInput, isForced: boolean): Promise<string | null> {
    const { projectId } = input;
    const accountId = this.options.getAuth()?.accountId;
    if (!accountId) {
      this.options.onState(projectId, IDLE);
      return null;
    }
    const known = this.knownOf(accountId, projectId);
    const before = known.state;
    const show = (state: ManagedCustodyState) => this.show(accountId, projectId, state);
    const isWanted = () =>
      (input.isCurrent?.() ?? true) && this.options.getAuth()?.accountId === accountId;
    const isThereAlready = (tree: string) =>
      !isForced && before.kind === 'backed-up' && tree === known.pushedTree;

    show({ kind: 'working' });
    try {
      const { sha, tree, excluded } = await runBackup(
        input,
        accountId,
        isWanted,
        isThereAlready,
        this.services,
      );
      known.pushedTree = tree;
      const isOld = sha === null && before.kind === 'backed-up';
      // What is left out may have changed all the same.
      show({ kind: 'backed-up', at: isOld ? before.at : this.services.now(), excluded });
      return sha;
    } catch (error) {
      const failure = error instanceof BackupEnd ? error.failure : 'unexpected';
      const shown = failure && SHOWN_FAILURES[failure];
      if (shown) console.error('[custody] a project could not be backed up:', error);
      show(shown ? { kind: 'failed', ...shown } : IDLE);
      return null;
    }
  }

  private show(accountId: string, projectId: string, state: ManagedCustodyState): void {
    const known = this.knownOf(accountId, projectId);
    if (state.kind === 'backed-up') known.lastBackedUpAt = state.at;
    const { lastBackedUpAt } = known;
    const isOpen = state.kind === 'working' || state.kind === 'failed';
    known.state = isOpen && lastBackedUpAt ? { ...state, lastBackedUpAt } : state;
    // Somebody else may have signed in meanwhile.
    if (this.options.getAuth()?.accountId === accountId) {
      this.options.onState(projectId, known.state);
    }
  }
}
