import { hasText } from '../../../../../base/common/non-empty-text';
import type { IpcResult } from '../../../../shared/ipc-result';
import type { ChannelRegistry, Unsubscribe } from '../../../../shell';
import { PROJECT_SOURCE_IPC } from '../../contract';
import type { ProjectRootRegistry } from './project-root-registry';
import { ProjectFolderMissingError } from './worktree-list';

export interface ListedProject {
  id: string;
  path: string | null;
  repository_full_name?: string | null;
}

export interface ProjectAccessCleanupOptions {
  getAccountId: () => string | null;
  /** Returns the account's current projects from the cloud service. */
  listProjects: () => Promise<readonly ListedProject[]>;
  registry: ProjectRootRegistry;
  /** Closes the project's pages in the built-in browser. */
  teardownProject?: (project: { projectId: string }) => Promise<unknown>;
  /** Tells the agent runtime in which folders it may still work. */
  replacePaths?: (paths: string[]) => Promise<void>;
}

const RETRY_DELAY_MS = 5000;
const MAX_RECONCILIATION_RETRIES = 3;

interface CleanupRequest {
  /**
   * Whether this cleanup has already read the list of projects. If the list changes after that, the cleanup has to be
   * repeated.
   */
  sampled: boolean;
  restart: boolean;
  outcome: Promise<IpcResult>;
}

interface Reconciliation {
  projects: readonly ActiveProject[];
  accountId: string;
  generation: number;
  candidates: string[];
  /** Whether the current list of trusted folders still has to be sent to the agent runtime. */
  isDeliveryOwed: boolean;
  attempt: number;
}

type ActiveProject = ListedProject & { path: string };

const isActive = (project: ListedProject): project is ActiveProject => hasText(project.path);

const warnAboutReconciliation = (error: unknown) =>
  console.warn('[Project access] Worktree reconciliation pending:', error);

/**
 * Makes a project's folders untrusted after the account has lost access to the project. Until that has succeeded, no
 * new folders become trusted for the account.
 */
export class ProjectAccessCleanup {
  private tail: Promise<unknown> = Promise.resolve();
  private readonly requests = new Map<string, CleanupRequest>();
  /**
   * The projects whose cleanup has failed and will be retried, each with the account that has lost access to the
   * project.
   */
  private readonly pending = new Map<string, string>();
  private retryTimer: NodeJS.Timeout | null = null;
  private reconciliationTimer: NodeJS.Timeout | null = null;
  private isDisposed = false;
  /** Called with the folders that are no longer trusted. */
  onProjectLost: (projectId: string, folders: string[]) => void = () => {};

  constructor(private readonly options: ProjectAccessCleanupOptions) {}

  isRegistrationAllowed = (): boolean => {
    const accountId = this.options.getAccountId();
    if (this.isDisposed || !accountId) return false;
    const isBusy = [...this.requests.keys()].some((key) => key.startsWith(`${accountId}:`));
    return !isBusy && ![...this.pending.values()].includes(accountId);
  };

  request(projectId: string): Promise<IpcResult> {
    const accountId = this.options.getAccountId();
    if (!accountId || this.isDisposed) {
      return Promise.resolve({ success: false, error: 'Authentication required' });
    }
    const key = `${accountId}:${projectId}`;
    const runningRequest = this.requests.get(key);
    if (runningRequest) {
      if (runningRequest.sampled) {
        runningRequest.restart = true;
        this.options.registry.invalidateRegistrations();
      }
      return runningRequest.outcome;
    }
    this.options.registry.invalidateRegistrations();
    const request: CleanupRequest = {
      sampled: false,
      restart: false,
      outcome: this.tail.then(() => this.run(request, key, projectId, accountId)),
    };
    this.requests.set(key, request);
    this.tail = request.outcome;
    return request.outcome;
  }

  dispose = (): void => {
    this.isDisposed = true;
    clearTimeout(this.retryTimer ?? undefined);
    clearTimeout(this.reconciliationTimer ?? undefined);
    this.pending.clear();
  };

  private isCurrent = (accountId: string): boolean =>
    !this.isDisposed && this.options.getAccountId() === accountId;

  private async run(
    request: CleanupRequest,
    key: string,
    projectId: string,
    accountId: string,
  ): Promise<IpcResult> {
    try {
      do {
        request.sampled = false;
        request.restart = false;
        await this.cleanup(request, projectId, accountId);
      } while (request.restart && this.isCurrent(accountId));
      this.pending.delete(projectId);
      return { success: true };
    } catch (error) {
      if (this.isCurrent(accountId)) {
        this.pending.set(projectId, accountId);
        this.armRetry();
      }
      console.warn('[Project access] Local cleanup pending:', error);
      return { success: false, error: 'Local project cleanup is pending. Vostrel will retry.' };
    } finally {
      this.requests.delete(key);
    }
  }

  private async cleanup(
    request: CleanupRequest,
    projectId: string,
    accountId: string,
  ): Promise<void> {
    const { registry, listProjects, teardownProject, replacePaths } = this.options;
    const candidates = [...registry.values()];
    request.sampled = true;
    const listed = await listProjects();
    if (request.restart || listed.some(({ id }) => id === projectId)) return;
    const projects = listed.filter(isActive);
    const activeFolders = await Promise.all(
      projects.map((project) => this.findTrustedFolders(project)),
    );
    if (request.restart || !this.isCurrent(accountId)) return;

    registry.retain(activeFolders.flat(), candidates);
    const remaining = new Set(registry.values());
    const removed = candidates.filter((path) => !remaining.has(path));
    this.onProjectLost(projectId, removed);
    const results = await Promise.allSettled([
      teardownProject?.({ projectId }),
      replacePaths?.([...registry.values()]),
    ]);
    const failed = results.find((result) => result.status === 'rejected');
    if (failed) throw failed.reason;
    if (request.restart) return;
    this.scheduleReconciliation({
      projects,
      accountId,
      generation: registry.generation(),
      candidates: [...registry.values()],
      isDeliveryOwed: false,
      attempt: 0,
    });
  }

  /**
   * Returns a project's trusted folders. Includes worktrees that were created for its chats since the last check,
   * because agents may already work in them.
   */
  private async findTrustedFolders({ path }: ActiveProject): Promise<string[]> {
    const { registry } = this.options;
    const worktrees = await registry.ownWorktreePaths(path).catch(() => []);
    return [...registry.knownProjectPaths(path), ...worktrees.filter(registry.isRegistered)];
  }

  private armRetry(): void {
    if (this.retryTimer || this.isDisposed) return;
    this.retryTimer = setTimeout(() => {
      this.retryTimer = null;
      const current = this.options.getAccountId();
      for (const [projectId, accountId] of Array.from(this.pending)) {
        if (accountId === current) void this.request(projectId);
        else this.pending.delete(projectId);
      }
    }, RETRY_DELAY_MS).unref();
  }

  private scheduleReconciliation(reconciliation: Reconciliation): void {
    if (this.isDisposed) return;
    clearTimeout(this.reconciliationTimer ?? undefined);
    const { attempt } = reconciliation;
    const delay = attempt === 0 ? 0 : RETRY_DELAY_MS * 2 ** (attempt - 1);
    this.reconciliationTimer = setTimeout(() => {
      void this.reconcile(reconciliation);
    }, delay).unref();
  }

  private async reconcile(reconciliation: Reconciliation): Promise<void> {
    const { registry } = this.options;
    const { projects, accountId, candidates, attempt } = reconciliation;
    const isUnchangedSince = (generation: number) =>
      this.isCurrent(accountId) && registry.generation() === generation;

    if (!isUnchangedSince(reconciliation.generation)) return;
    const { folders: activeFolders, isComplete } = await this.findActiveFolders(projects);
    if (!isUnchangedSince(reconciliation.generation)) return;

    const trustedBefore = [...registry.values()];
    const isCleanedUp = registry.retain(activeFolders, candidates);
    const generation = registry.generation();
    const trusted = [...registry.values()];
    const hasChanged = trusted.join('\0') !== trustedBefore.join('\0');
    const mustDeliver = reconciliation.isDeliveryOwed || hasChanged;
    const isDelivered = !mustDeliver || (await this.sendToAgentRuntime(trusted));

    const isFinished = isComplete && isCleanedUp && isDelivered;
    if (!isFinished && attempt < MAX_RECONCILIATION_RETRIES && isUnchangedSince(generation)) {
      this.scheduleReconciliation({
        ...reconciliation,
        generation,
        isDeliveryOwed: !isDelivered,
        attempt: attempt + 1,
      });
    }
  }

  /**
   * Returns the folders and worktrees of the remaining projects. If git can't list the worktrees of a project, returns
   * the known ones, and sets `isComplete` to false.
   */
  private async findActiveFolders(
    projects: readonly ActiveProject[],
  ): Promise<{ folders: string[]; isComplete: boolean }> {
    const { registry } = this.options;
    let isComplete = true;
    const folders = await Promise.all(
      projects.map(async ({ path }) => {
        try {
          return [path, ...(await registry.listGitWorktreePaths(path))];
        } catch (error) {
          if (!(error instanceof ProjectFolderMissingError)) {
            isComplete = false;
            warnAboutReconciliation(error);
          }
          return registry.knownProjectPaths(path);
        }
      }),
    );
    return { folders: folders.flat(), isComplete };
  }

  /** Sends the trusted folders to the agent runtime. Returns whether it has received them. */
  private async sendToAgentRuntime(folders: string[]): Promise<boolean> {
    try {
      await this.options.replacePaths?.(folders);
      return true;
    } catch (error) {
      warnAboutReconciliation(error);
      return false;
    }
  }
}

/**
 * Handles the window's request to stop trusting a project's folders. The window sends it when the user has left the
 * project or has lost access to it.
 */
export function setupProjectAccessCleanupIpc(
  channels: ChannelRegistry,
  cleanup: ProjectAccessCleanup,
): Unsubscribe {
  const remove = channels.handle(PROJECT_SOURCE_IPC.disconnectProject, (_sender, projectId) =>
    hasText(projectId)
      ? cleanup.request(projectId)
      : { success: false, error: 'projectId is required' },
  );
  return () => {
    remove();
    cleanup.dispose();
  };
}
