import { getErrorMessage } from '../../../../../../base/common/message-of';
import { canonicalPathKey } from '../../../../../../base/node/canonical-path';
import {
  findReasonCheckoutIsUnusable,
  mustShowGitErrorToUser,
} from '../../../../../../base/node/git';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import { NO_LOCAL_BRANCH } from '../git-context';
import {
  type GitContextProgressSnapshot,
  type GitContextSnapshot,
  readCheckoutSnapshot,
  type SnapshotServices,
} from './checkout-snapshot';
import { getConversationFolder } from './git-metadata';
import {
  type GitContextPromptResult,
  markPullRequestInfoAsOutdated,
  summarizePublishStateForPrompt,
  unavailablePublishStateSummary,
} from './prompt-git-context';
import type { PullRequestService } from './pull-requests';

const GIT_PROMPT_REFRESH_AWAIT_MS = 250;

type ProgressListener = (snapshot: GitContextProgressSnapshot) => void;

export interface GitContextReadOptions {
  /** The git metadata that is stored with the conversation. */
  git?: ConversationGitMetadata | null;
  forceRefresh?: boolean;
  /** Whether only files have changed, so that the branch and the pull request needn't be read again. */
  filesOnly?: boolean;
  /** Whether to return an older snapshot if reading the checkout fails or takes too long. */
  allowCachedFallback?: boolean;
  onProgress?: ProgressListener;
  /** How long to wait for the result. After that, the read continues in the background and updates the cache. */
  timeoutMs?: number;
}

export interface GitContextReadResult {
  success: boolean;
  snapshot?: GitContextSnapshot;
  stale?: boolean;
  refreshInProgress?: boolean;
  error?: string;
}

/** A read of a checkout that is in progress. All callers that ask in the meantime share its result. */
interface Flight {
  result: Promise<GitContextReadResult>;
  listeners: Set<ProgressListener>;
  progress: GitContextProgressSnapshot | null;
  /**
   * Set if another read must follow the current one. With `filesOnly`, that read skips the branch and the pull request.
   */
  again: { filesOnly: boolean } | null;
}

interface CacheEntry {
  snapshot: GitContextSnapshot | null;
  flight: Flight | null;
}

const DISPOSED: GitContextReadResult = {
  success: false,
  error: 'Git context service has been disposed.',
};

/** Reads the git state of checkouts, once for all simultaneous callers, and caches the result. */
export class GitContextService {
  private readonly entries = new Map<string, CacheEntry>();
  private readonly observer: SnapshotServices;
  private isDisposed = false;

  constructor(options: Omit<SnapshotServices, 'now'> & Partial<SnapshotServices>) {
    this.observer = { now: Date.now, ...options };
  }

  get pullRequests(): PullRequestService | undefined {
    return this.observer.pullRequests;
  }

  cacheKey(projectPath: string, git?: ConversationGitMetadata | null): string {
    return `git-context-v2\0${canonicalPathKey(getConversationFolder(git) ?? projectPath)}`;
  }

  /** Returns the cached snapshot while it is fresh, and reads the checkout otherwise. */
  async get(
    projectPath: string,
    options: GitContextReadOptions = {},
  ): Promise<GitContextReadResult> {
    if (this.isDisposed) return DISPOSED;
    const { forceRefresh, allowCachedFallback, onProgress, timeoutMs } = options;
    const entry = this.entries.get(this.cacheKey(projectPath, options.git));
    // Ignores a cached snapshot if the checkout was deleted.
    const cached = findReasonCheckoutIsUnusable(projectPath) ? null : entry?.snapshot;
    if (cached && !forceRefresh) {
      if (!entry?.flight && this.observer.now() < Date.parse(cached.staleAfter)) {
        return { success: true, snapshot: cached, stale: false };
      }
      if (entry?.flight && allowCachedFallback && !onProgress) {
        return { success: true, snapshot: cached, stale: true, refreshInProgress: true };
      }
    }
    if (timeoutMs === undefined) return this.refresh(projectPath, options);

    let timer: NodeJS.Timeout | undefined;
    const timeout = new Promise<GitContextReadResult>((resolve) => {
      const timeoutResult: GitContextReadResult =
        cached && allowCachedFallback
          ? { success: true, snapshot: cached, stale: true, refreshInProgress: true }
          : {
              success: false,
              error: 'Git context observation timed out.',
              refreshInProgress: true,
            };
      timer = setTimeout(resolve, timeoutMs, timeoutResult);
    });
    const refresh = this.refresh(projectPath, options);
    return Promise.race([refresh, timeout]).finally(() => clearTimeout(timer));
  }

  /**
   * Reads the checkout, or waits for a read that is in progress. With `forceRefresh`, another read follows the one in
   * progress, which may have missed the latest changes.
   */
  async refresh(
    projectPath: string,
    options: GitContextReadOptions = {},
  ): Promise<GitContextReadResult> {
    if (this.isDisposed) return DISPOSED;
    const { onProgress, forceRefresh, filesOnly = false } = options;
    const key = this.cacheKey(projectPath, options.git);
    const entry = this.entries.get(key) ?? { snapshot: null, flight: null };
    this.entries.set(key, entry);

    const running = entry.flight;
    if (running) {
      if (onProgress) {
        running.listeners.add(onProgress);
        if (running.progress) this.tell(onProgress, running.progress);
      }
      if (forceRefresh) {
        running.again = { filesOnly: filesOnly && (running.again?.filesOnly ?? true) };
      }
      return running.result;
    }
    const flight: Flight = {
      result: Promise.resolve(DISPOSED),
      listeners: new Set(onProgress ? [onProgress] : []),
      progress: null,
      again: null,
    };
    entry.flight = flight;
    flight.result = this.fly(key, entry, flight, projectPath, options);
    return flight.result;
  }

  /** Returns the git context for a prompt that is about to be sent. Waits at most `awaitMs`, and never throws. */
  async promptContext(
    git: ConversationGitMetadata,
    awaitMs = GIT_PROMPT_REFRESH_AWAIT_MS,
  ): Promise<GitContextPromptResult> {
    const without = (
      key: string | null,
      code: string,
      message: string,
      refreshInProgress = false,
    ): GitContextPromptResult => ({
      git,
      publishState: unavailablePublishStateSummary(key, code, message, refreshInProgress),
      pullRequestContext: null,
    });
    const path = getConversationFolder(git) ?? git.repo_root;
    if (!path) {
      return without(
        null,
        'git_prompt_context_binding_incomplete',
        'Git prompt context could not observe local state because the conversation Git binding is incomplete.',
      );
    }
    const { snapshot, stale, refreshInProgress } = await this.get(path, {
      git,
      timeoutMs: awaitMs,
      allowCachedFallback: true,
    });
    if (!snapshot) {
      const key = this.cacheKey(path, git);
      return refreshInProgress
        ? without(
            key,
            'git_prompt_context_refresh_timeout',
            'Local Git observation did not finish before the prompt deadline.',
            true,
          )
        : without(
            key,
            'git_prompt_context_refresh_failed',
            'Local Git observation could not refresh prompt context.',
          );
    }
    return {
      git: snapshot.git,
      publishState: summarizePublishStateForPrompt(
        snapshot.publishState,
        snapshot,
        stale ? 'stale' : 'fresh',
        refreshInProgress,
      ),
      pullRequestContext: stale
        ? markPullRequestInfoAsOutdated(snapshot.prContext)
        : snapshot.prContext,
    };
  }

  /** Removes the cached snapshot of a checkout. Call this after the checkout was changed. */
  invalidate(projectPath: string, git?: ConversationGitMetadata | null): void {
    this.entries.delete(this.cacheKey(projectPath, git));
  }

  dispose(): void {
    this.isDisposed = true;
    this.entries.clear();
  }

  private async fly(
    key: string,
    entry: CacheEntry,
    flight: Flight,
    projectPath: string,
    { git, allowCachedFallback, filesOnly = false }: GitContextReadOptions,
  ): Promise<GitContextReadResult> {
    /**
     * Returns whether the cache entry still exists. If it was removed during the read, the result must not be cached.
     */
    const isCurrent = () => !this.isDisposed && this.entries.get(key) === entry;
    const onProgress = (progress: GitContextProgressSnapshot) => {
      if (!isCurrent()) return;
      flight.progress = progress;
      for (const listener of flight.listeners) this.tell(listener, progress);
    };
    const read = async (onlyFiles: boolean): Promise<GitContextReadResult> => {
      flight.progress = null;
      try {
        const previous = onlyFiles ? entry.snapshot : null;
        const snapshot = await readCheckoutSnapshot(
          { key, projectPath, stored: git, previousSnapshot: previous, onProgress },
          this.observer,
        );
        if (isCurrent()) entry.snapshot = snapshot;
        return { success: true, snapshot };
      } catch (thrown) {
        const error = getErrorMessage(thrown);
        if (error === NO_LOCAL_BRANCH || mustShowGitErrorToUser(error)) entry.snapshot = null;
        const { snapshot } = entry;
        const canUseCache =
          allowCachedFallback && snapshot && !findReasonCheckoutIsUnusable(projectPath);
        return canUseCache ? { success: true, snapshot, stale: true } : { success: false, error };
      }
    };

    let result = await read(filesOnly);
    while (flight.again && isCurrent()) {
      const { filesOnly: readsOnlyFiles } = flight.again;
      flight.again = null;
      result = await read(readsOnlyFiles);
    }
    entry.flight = null;
    return result;
  }

  private tell(listener: ProgressListener, progress: GitContextProgressSnapshot): void {
    try {
      listener(progress);
    } catch (error) {
      console.warn('Git context progress listener failed:', error);
    }
  }
}
