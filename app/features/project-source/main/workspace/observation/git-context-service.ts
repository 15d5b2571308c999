import { messageOf } from '../../../../../../base/common/message-of';
import { canonicalPathKey } from '../../../../../../base/node/canonical-path';
import { findCheckoutProblem, isExplainedGitError } from '../../../../../../base/node/git';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import { NO_LOCAL_BRANCH } from '../git-context';
import { checkoutOf } from './git-metadata';
import {
  type CheckoutObserver,
  type GitContextProgressSnapshot,
  type GitContextSnapshot,
  observeCheckout,
} from './observe-checkout';
import {
  type GitContextPromptResult,
  stalePrPromptContext,
  summarizePublishStateForPrompt,
  unavailablePublishStateSummary,
} from './prompt-git-context';
import type { PullRequests } from './pull-requests';

const GIT_PROMPT_REFRESH_AWAIT_MS = 250;

type ProgressListener = (snapshot: GitContextProgressSnapshot) => void;

export interface GitContextReadOptions {
  /** What the conversation has stored of its checkout. */
  git?: ConversationGitMetadata | null;
  forceRefresh?: boolean;
  /** Only files have changed: what is known of branch and pull request stays. */
  filesOnly?: boolean;
  /** An older look may stand in for one that failed or takes too long. */
  allowCachedFallback?: boolean;
  onProgress?: ProgressListener;
  /** For `get` alone; the look itself goes on. */
  timeoutMs?: number;
}

export interface GitContextReadResult {
  success: boolean;
  snapshot?: GitContextSnapshot;
  stale?: boolean;
  refreshInProgress?: boolean;
  error?: string;
}

/** A look that is under way, for all who asked meanwhile. */
interface Flight {
  result: Promise<GitContextReadResult>;
  listeners: Set<ProgressListener>;
  progress: GitContextProgressSnapshot | null;
  /** One more look is due; it may begin with less than everything. */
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

/** Looks at checkouts, once for all who ask at the same time, and remembers what it saw. */
export class GitContextService {
  private readonly entries = new Map<string, CacheEntry>();
  private readonly observer: CheckoutObserver;
  private isDisposed = false;

  constructor(options: Omit<CheckoutObserver, 'now'> & Partial<CheckoutObserver>) {
    this.observer = { now: Date.now, ...options };
  }

  get pullRequests(): PullRequests | undefined {
    return this.observer.pullRequests;
  }

  cacheKey(projectPath: string, git?: ConversationGitMetadata | null): string {
    return `git-context-v2\0${canonicalPathKey(checkoutOf(git) ?? projectPath)}`;
  }

  /** What was seen lately, or a new look. */
  async get(
    projectPath: string,
    options: GitContextReadOptions = {},
  ): Promise<GitContextReadResult> {
    if (this.isDisposed) return DISPOSED;
    const { forceRefresh, allowCachedFallback, onProgress, timeoutMs } = options;
    const entry = this.entries.get(this.cacheKey(projectPath, options.git));
    // Nothing stands in for a checkout that is gone.
    const cached = findCheckoutProblem(projectPath) ? null : entry?.snapshot;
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
      const late: GitContextReadResult =
        cached && allowCachedFallback
          ? { success: true, snapshot: cached, stale: true, refreshInProgress: true }
          : {
              success: false,
              error: 'Git context observation timed out.',
              refreshInProgress: true,
            };
      timer = setTimeout(resolve, timeoutMs, late);
    });
    const refresh = this.refresh(projectPath, options);
    return Promise.race([refresh, timeout]).finally(() => clearTimeout(timer));
  }

  /** A new look, or the one that is under way; after a forced one nothing older is answered. */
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

  /** For a prompt that is about to leave: within the given time, and never a failure. */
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
    const path = checkoutOf(git) ?? git.repo_root;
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
      pullRequestContext: stale ? stalePrPromptContext(snapshot.prContext) : snapshot.prContext,
    };
  }

  /** After a change that makes what was seen worthless. */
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
    /** False once the entry was dropped: its callers still get their answer, and nobody else. */
    const isCurrent = () => !this.isDisposed && this.entries.get(key) === entry;
    const onProgress = (progress: GitContextProgressSnapshot) => {
      if (!isCurrent()) return;
      flight.progress = progress;
      for (const listener of flight.listeners) this.tell(listener, progress);
    };
    const look = async (onlyFiles: boolean): Promise<GitContextReadResult> => {
      flight.progress = null;
      try {
        const known = onlyFiles ? entry.snapshot : null;
        const snapshot = await observeCheckout(
          { key, projectPath, stored: git, known, onProgress },
          this.observer,
        );
        if (isCurrent()) entry.snapshot = snapshot;
        return { success: true, snapshot };
      } catch (thrown) {
        const error = messageOf(thrown);
        // The user has to know why: what was seen before would hide it.
        if (error === NO_LOCAL_BRANCH || isExplainedGitError(error)) entry.snapshot = null;
        const canStandIn =
          allowCachedFallback && entry.snapshot && !findCheckoutProblem(projectPath);
        return canStandIn && entry.snapshot
          ? { success: true, snapshot: entry.snapshot, stale: true }
          : { success: false, error };
      }
    };

    let result = await look(filesOnly);
    while (flight.again && isCurrent()) {
      const { filesOnly: next } = flight.again;
      flight.again = null;
      result = await look(next);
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
