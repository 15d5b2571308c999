import type { PullRequestPromptContext } from 'vostrel-sidecar-runtime/services/prompt-runtime-context';
import { messageOf } from '../../../../../../base/common/message-of';
import { canonicalPathKey } from '../../../../../../base/node/canonical-path';
import { GIT_INTERACTIVE_STATUS_TIMEOUT_MS } from '../../../../../../base/node/git';
import { isFolder } from '../../../../../../base/node/is-folder';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import type { GitPublishState } from '../../../contract/publish-state';
import type {
  PullRequestInfo,
  PullRequestLookup,
  PullRequestMergeState,
} from '../../../contract/pull-requests';
import { readGitPublishState } from '../../publishing/publish-state';
import { buildLocalContext, contextToMetadata, validateRegisteredProject } from '../git-context';
import { checkoutOf, mergeLiveGitMetadata } from './git-metadata';
import {
  type GitContextPromptResult,
  type ObservationTimes,
  prPromptContext,
  stalePrPromptContext,
  summarizePublishStateForPrompt,
  unavailablePublishStateSummary,
} from './prompt-git-context';
import type { PullRequests } from './pull-requests';

const GIT_PROMPT_REFRESH_AWAIT_MS = 250;
const GIT_CONTEXT_CACHE_STALE_MS = 30_000;
const GIT_CONTEXT_CACHE_TTL_MS = 300_000;

/** What is known of a checkout before its files have been looked at. */
export interface GitContextProgressSnapshot {
  key: string;
  projectPath: string;
  git: ConversationGitMetadata;
}

/** One look at a checkout. */
export interface GitContextSnapshot extends GitContextProgressSnapshot, ObservationTimes {
  publishState: GitPublishState & { success: true };
  pr: PullRequestInfo | null;
  /** Null when nobody looked. */
  prLookup: PullRequestLookup | null;
  prContext: PullRequestPromptContext | null;
  mergeState: PullRequestMergeState | null;
}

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

export interface GitContextServiceOptions {
  isProjectRootRegistered: (path: string) => boolean;
  /** Absent while nothing knows of pull requests. */
  pullRequests?: PullRequests;
  gitObservationTimeoutMs?: number;
  now?: () => number;
}

const DISPOSED: GitContextReadResult = {
  success: false,
  error: 'Git context service has been disposed.',
};

const failure = (error: unknown) => ({ success: false, error: messageOf(error) });

/** Looks at checkouts, once for all who ask at the same time, and remembers what it saw. */
export class GitContextService {
  private readonly entries = new Map<string, CacheEntry>();
  private readonly now: () => number;
  private isDisposed = false;

  constructor(private readonly options: GitContextServiceOptions) {
    this.now = options.now ?? Date.now;
  }

  get pullRequests(): PullRequests | undefined {
    return this.options.pullRequests;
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
    // Nothing stands in for a folder that is gone.
    const cached = isFolder(projectPath) ? entry?.snapshot : null;
    if (cached && !forceRefresh) {
      if (!entry?.flight && this.now() < Date.parse(cached.staleAfter)) {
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
        const snapshot = await this.observe(key, projectPath, { git, known, onProgress });
        if (isCurrent()) entry.snapshot = snapshot;
        return { success: true, snapshot };
      } catch (error) {
        const canStandIn = allowCachedFallback && entry.snapshot && isFolder(projectPath);
        return canStandIn && entry.snapshot
          ? { success: true, snapshot: entry.snapshot, stale: true }
          : failure(error);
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

  private async observe(
    key: string,
    projectPath: string,
    {
      git: stored,
      known,
      onProgress,
    }: {
      git?: ConversationGitMetadata | null;
      /** What can stay when the branch is still the same. */
      known: GitContextSnapshot | null;
      onProgress: ProgressListener;
    },
  ): Promise<GitContextSnapshot> {
    const { isProjectRootRegistered, gitObservationTimeoutMs } = this.options;
    const project = validateRegisteredProject(projectPath, isProjectRootRegistered, true);
    if (!project.success) throw new Error(project.error);
    const readState = () =>
      readGitPublishState(projectPath, {
        timeoutMs: gitObservationTimeoutMs ?? GIT_INTERACTIVE_STATUS_TIMEOUT_MS,
      });

    if (known) {
      onProgress({ key, projectPath, git: known.git });
      const publishState = await readState();
      if (publishState.branch === known.git.branch) {
        return this.snapshot({ ...known, projectPath }, publishState);
      }
    }
    const live = contextToMetadata(await buildLocalContext(projectPath));
    const progress = { key, projectPath, git: mergeLiveGitMetadata(stored, live) };
    onProgress(progress);
    const publishState = await readState();
    return this.snapshot(
      { ...progress, ...(await this.findPullRequest(projectPath, progress.git)) },
      publishState,
    );
  }

  private snapshot(
    seen: GitContextProgressSnapshot & Pick<GitContextSnapshot, 'pr' | 'prLookup' | 'mergeState'>,
    state: GitPublishState,
  ): GitContextSnapshot {
    const now = this.now();
    const timeIn = (ms: number) => new Date(now + ms).toISOString();
    const publishState = { ...state, success: true as const };
    const observedAt = timeIn(0);
    return {
      ...seen,
      publishState,
      prContext: prPromptContext(seen.prLookup, { ...seen, publishState, observedAt }),
      observedAt,
      staleAfter: timeIn(GIT_CONTEXT_CACHE_STALE_MS),
      expiresAt: timeIn(GIT_CONTEXT_CACHE_TTL_MS),
    };
  }

  /** Whatever goes wrong here never spoils what was seen of the checkout itself. */
  private async findPullRequest(
    checkout: string,
    { branch, base_branch }: ConversationGitMetadata,
  ): Promise<Pick<GitContextSnapshot, 'pr' | 'prLookup' | 'mergeState'>> {
    const { pullRequests } = this.options;
    if (!pullRequests || !branch || branch === 'HEAD') {
      return { pr: null, prLookup: null, mergeState: null };
    }
    const prLookup = await pullRequests.lookUp(checkout, branch).catch(failure);
    const pr = (prLookup.success && 'pr' in prLookup && prLookup.pr) || null;
    const mergeState =
      pr?.state === 'OPEN'
        ? await pullRequests
            .readMergeState(checkout, {
              number: pr.number,
              branch,
              baseBranch: base_branch || null,
            })
            .catch(failure)
        : null;
    return { pr, prLookup, mergeState };
  }
}
