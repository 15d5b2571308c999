import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useEffectEvent,
  useMemo,
  useState,
  useSyncExternalStore,
} from 'react';
import type { GitActionView } from '../../../features/project-source/contract/git-actions';
import type { PullRequestMetadata } from '../../../features/project-source/contract/pull-requests';
import { useLatest } from '../../kit/use-latest';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { remoteHostConversationId } from '../../services/placement/conversation-placement';
import { type CheckoutPlace, useChangeSource } from '../source/change-source';
import { type ActionViewOwner, createActionViewOwner } from './action-view-owner';

interface GitContextValue {
  /** Null until it is known, and if no checkout is open. */
  actionView: GitActionView | null;
  git: GitActionView['git'];
  isRefreshing: boolean;
  errorCode: string | null;
  notARepo: boolean;
  /** Reads the git state again. Resolves to null if there is nothing to read. */
  refreshGitContext(): Promise<GitActionView['git']>;
}

const GitContext = createContext<GitContextValue | null>(null);

export function useGitContext(): GitContextValue {
  const value = useContext(GitContext);
  if (!value) throw new Error('GitContextRefreshProvider is required for Git context consumers.');
  return value;
}

interface OpenCheckout {
  /** Whether the window can currently work with the project. */
  enabled?: boolean;
  conversation: Conversation | null;
  projectPath: string | null;
  /** The ID with which another computer finds the chat's files. Null if the chat works on this computer. */
  remoteConversationId: string | null;
}

const NOWHERE: CheckoutPlace = { projectPath: null, remoteConversationId: null };

/** Returns the checkout whose git state is shown. A local folder only counts if the chat works on this computer. */
export function placeOfGitContext(open: OpenCheckout): CheckoutPlace {
  const { enabled = true, conversation, projectPath } = open;
  if (!enabled) return NOWHERE;
  const hostId = remoteHostConversationId(conversation);
  const isCloud = conversation?.host_runtime?.location === 'cloud';
  const remoteConversationId = isCloud ? hostId : open.remoteConversationId;
  if (!remoteConversationId && hostId) return NOWHERE;
  return { projectPath, remoteConversationId, conversationId: conversation?.id ?? null };
}

/** The interval at which an unreadable folder is read again. Often the application doesn't know the folder yet. */
const RETRY_INTERVAL_MS = 5_000;

const nothingHeld = { view: null, isReading: false };
const noOwner: Pick<ActionViewOwner, 'subscribe' | 'getSnapshot' | 'refresh'> = {
  subscribe: () => () => {},
  getSnapshot: () => nothingHeld,
  refresh: async () => null,
};

interface GitContextRefreshProviderProps extends OpenCheckout {
  onConversationUpdated(conversation: Conversation): void;
  children: ReactNode;
}

/** Provides the git state of the open chat's checkout, and keeps it up to date. */
export function GitContextRefreshProvider({
  onConversationUpdated,
  children,
  ...open
}: GitContextRefreshProviderProps) {
  const source = useChangeSource(placeOfGitContext(open));
  const latestListener = useLatest(onConversationUpdated);
  const owner = useMemo(
    () => source && createActionViewOwner(source, (record) => latestListener()(record)),
    [source, latestListener],
  );
  const { runtime_id, runtime_generation, status } = open.conversation?.host_runtime ?? {};
  const hostRuntimeKey = [runtime_id, runtime_generation, status].join(':');
  const { subscribe, getSnapshot, refresh } = owner ?? noOwner;
  const { view, isReading } = useSyncExternalStore(subscribe, getSnapshot);
  const isFolderMissing = view?.errorCode === 'WORKTREE_MISSING';
  // Other computers don't report changes by themselves, but files may have changed there whenever the chat was updated.
  const chatUpdatedAt = source?.followActionView ? null : open.conversation?.updated_at;
  // A missing folder can't report that an agent or a terminal has restored it, so it is read again regularly.
  const isKnown = view?.git && !isFolderMissing;
  const isFinal = isKnown || view?.notARepo || view?.errorCode === 'FORBIDDEN';
  const needsRetry = view !== null && !isFinal && !view.isReadingPublishState && !view.isRefreshing;
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what has come back is followed anew
  useEffect(() => owner?.begin(), [owner, hostRuntimeKey, isFolderMissing, chatUpdatedAt, attempt]);
  useEffect(() => {
    if (!needsRetry || !source?.followActionView) return;
    const timer = window.setInterval(() => setAttempt((count) => count + 1), RETRY_INTERVAL_MS);
    return () => window.clearInterval(timer);
  }, [needsRetry, source]);

  const { number, state } = (open.conversation?.metadata?.pull_request ??
    {}) as Partial<PullRequestMetadata>;
  const refreshIfOutdated = useEffectEvent(() => {
    const shown = view?.scopedPrInfo;
    if (view && (shown?.number !== number || shown?.state !== state)) void refresh();
  });
  // Another user may have opened or merged the pull request, which changes nothing in the folder.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the news are that it is another one
  useEffect(() => {
    if (number) refreshIfOutdated();
  }, [number, state]);

  const value = useMemo<GitContextValue>(
    () => ({
      actionView: view,
      git: view?.git ?? null,
      isRefreshing: isReading || Boolean(view?.isReadingPublishState || view?.isRefreshing),
      errorCode: view?.errorCode ?? null,
      notARepo: view?.notARepo ?? false,
      refreshGitContext: refresh,
    }),
    [view, isReading, refresh],
  );
  return <GitContext value={value}>{children}</GitContext>;
}
