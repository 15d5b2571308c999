import { setTimeout as sleep } from 'node:timers/promises';
import type { ManagedCustodyState } from '../../contract/custody';
import type { BackupInput, BackupServices } from './back-up-folder';
import type { Account } from './forge-custody-client';
import { readBackupTimesOfChats } from './push-checkpoint';
import { SavedFolders } from './saved-folders';

export interface ForgeCustodyServiceOptions
  extends Omit<BackupServices, 'now' | 'wait'>,
    Partial<Pick<BackupServices, 'now' | 'wait'>> {
  getAuth: () => Account | null;
  onState: (projectId: string, state: ManagedCustodyState) => void;
  /**
   * The minimum time between the beginnings of two backups of the same project. Doesn't apply to a backup that is
   * requested while another one is running.
   */
  debounceMs?: number;
}

const IDLE: ManagedCustodyState = { kind: 'idle' };
const DEBOUNCE_MS = 2000;

/** The state of one project's backups for one account. Other accounts never see it. */
interface ProjectState {
  state: ManagedCustodyState;
  lastBackedUpAt?: number;
  folders: SavedFolders;
}

/** The backups of one project, which run one after another. */
interface Queue {
  running: Promise<void> | null;
  /** The next backup. It combines all requests that were made since the current backup began. */
  next: BackupInput | null;
  lastBegunAt: number;
}

/** Combines two requests for the same project. Returns the later one, with the chats of both. */
const combineRequests = (earlier: BackupInput | null, later: BackupInput): BackupInput => ({
  ...later,
  async findChats() {
    const [earlierChats, laterChats] = await Promise.all([
      earlier?.findChats?.(),
      later.findChats?.(),
    ]);
    return new Map([...(earlierChats ?? []), ...(laterChats ?? [])]);
  },
});

/** Backs up projects and the worktrees of their chats to Vostrel Git, and reports the state of the backups. */
export class ForgeCustodyService {
  private readonly projectStates = new Map<string, ProjectState>();
  private readonly queues = new Map<string, Queue>();
  private readonly services: BackupServices;

  constructor(private readonly options: ForgeCustodyServiceOptions) {
    this.services = { now: Date.now, wait: sleep, ...options };
  }

  stateFor(projectId: string): ManagedCustodyState {
    const account = this.options.getAuth();
    return account ? this.getProjectState(account.accountId, projectId).state : IDLE;
  }

  /**
   * Backs up a project, and waits until the backup ends. If a backup is already running, only queues the request and
   * returns at once. `onState` reports the outcome.
   */
  async requestBackup(input: BackupInput): Promise<void> {
    if (input.isCurrent && !input.isCurrent()) return;
    const queue = this.getQueue(input.projectId);
    if (queue.running) queue.next = combineRequests(queue.next, input);
    else await this.begin(queue, input);
  }

  /** Waits until no backup of the project is running. */
  async isAtRest(projectId: string): Promise<void> {
    const queue = this.getQueue(projectId);
    while (queue.running) await queue.running;
  }

  private getProjectState(accountId: string, projectId: string): ProjectState {
    const key = `${accountId}\0${projectId}`;
    const projectState = this.projectStates.get(key) ?? {
      state: IDLE,
      folders: new SavedFolders(),
    };
    this.projectStates.set(key, projectState);
    return projectState;
  }

  private getQueue(projectId: string): Queue {
    const queue = this.queues.get(projectId) ?? {
      running: null,
      next: null,
      lastBegunAt: -Infinity,
    };
    this.queues.set(projectId, queue);
    return queue;
  }

  private begin(queue: Queue, input: BackupInput): Promise<void> {
    queue.next = input;
    queue.running = this.work(queue).finally(() => {
      queue.running = null;
    });
    return queue.running;
  }

  private async work(queue: Queue): Promise<void> {
    const { now, wait } = this.services;
    const distance = this.options.debounceMs ?? DEBOUNCE_MS;
    const remainingMs = Math.min(distance, queue.lastBegunAt + distance - now());
    if (remainingMs > 0) await wait(remainingMs);
    while (queue.next) {
      const input = queue.next;
      queue.next = null;
      queue.lastBegunAt = now();
      await this.backUp(input);
    }
  }

  private async backUp(input: BackupInput): Promise<void> {
    const { projectId } = input;
    const accountId = this.options.getAuth()?.accountId;
    if (!accountId) {
      this.options.onState(projectId, IDLE);
      return;
    }
    const projectState = this.getProjectState(accountId, projectId);
    const stateBefore = projectState.state;
    const show = (state: ManagedCustodyState) => this.show(accountId, projectId, state);
    const isWanted = () =>
      (input.isCurrent?.() ?? true) && this.options.getAuth()?.accountId === accountId;
    show({ kind: 'working' });
    const services = { ...this.services, offer: this.services.client.refreshCapability() };
    const sentCommits = await projectState.folders.save({ input, accountId, isWanted, services });
    if (!sentCommits) {
      show(IDLE);
      return;
    }
    const isUnchanged =
      stateBefore.kind === 'backed-up' && sentCommits.every((commit) => commit === null);
    show(projectState.folders.describe(isUnchanged ? stateBefore.at : services.now()));
  }

  /**
   * Returns the time of each chat's latest checkpoint. Leaves out chats whose latest checkpoint hasn't been sent to
   * Vostrel Git yet.
   */
  async savedChats(projectId: string): Promise<Map<string, number>> {
    const account = this.options.getAuth();
    if (!account) return new Map();
    const path = await this.options.checkpointRepositoryPath(account.accountId, projectId);
    return readBackupTimesOfChats(path).catch(() => new Map());
  }

  private show(accountId: string, projectId: string, state: ManagedCustodyState): void {
    const projectState = this.getProjectState(accountId, projectId);
    if (state.kind === 'backed-up') projectState.lastBackedUpAt = state.at;
    const { lastBackedUpAt } = projectState;
    const isOpen = state.kind === 'working' || state.kind === 'failed';
    projectState.state = isOpen && lastBackedUpAt ? { ...state, lastBackedUpAt } : state;
    // Doesn't report the state if another account has signed in since the backup began.
    if (this.options.getAuth()?.accountId === accountId) {
      this.options.onState(projectId, projectState.state);
    }
  }
}
