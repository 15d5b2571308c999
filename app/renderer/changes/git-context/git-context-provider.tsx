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
  /** Null until it is known, and where no checkout is open. */
  actionView: GitActionView | null;
  git: GitActionView['git'];
  isRefreshing: boolean;
  errorCode: string | null;
  notARepo: boolean;
  /** Looks anew; null when there is nothing to be read. */
  refreshGitContext(): Promise<GitActionView['git']>;
}

const GitContext = createContext<GitContextValue | null>(null);

export function useGitContext(): GitContextValue {
  const value = useContext(GitContext);
  if (!value) throw new Error('GitContextRefreshProvider is required for Git context consumers.');
  return value;
}

interface OpenCheckout {
  /** Whether the window may work with the project at all. */
  enabled?: boolean;
  conversation: Conversation | null;
  projectPath: string | null;
  /** Under which the chat's work is reached on another computer. */
  remoteConversationId: string | null;
}

const NOWHERE: CheckoutPlace = { projectPath: null, remoteConversationId: null };

/** Whose state is shown: a folder's only while the chat works here. */
export function placeOfGitContext(open: OpenCheckout): CheckoutPlace {
  const { enabled = true, conversation, projectPath } = open;
  if (!enabled) return NOWHERE;
  const hostId = remoteHostConversationId(conversation);
  const isCloud = conversation?.host_runtime?.location === 'cloud';
  const remoteConversationId = isCloud ? hostId : open.remoteConversationId;
  if (!remoteConversationId && hostId) return NOWHERE;
  return { projectPath, remoteConversationId, conversationId: conversation?.id ?? null };
}

/** A folder that can't be read is often one that the application does not know yet. */
const AGAIN_MS = 5_000;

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

/** Keeps current what can be done with the open chat's checkout. */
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
  // Another computer says nothing by itself: each step of the chat may have changed something there.
  const chatNews = source?.followActionView ? null : open.conversation?.updated_at;
  // An agent or a terminal can bring back a folder that has gone: nothing there could tell of it.
  const isKnown = view?.git && !isFolderMissing;
  const isFinal = isKnown || view?.notARepo || view?.errorCode === 'FORBIDDEN';
  const isUnread = view !== null && !isFinal && !view.isReadingPublishState && !view.isRefreshing;
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what has come back is followed anew
  useEffect(() => owner?.begin(), [owner, hostRuntimeKey, isFolderMissing, chatNews, attempt]);
  useEffect(() => {
    if (!isUnread || !source?.followActionView) return;
    const timer = window.setInterval(() => setAttempt((count) => count + 1), AGAIN_MS);
    return () => window.clearInterval(timer);
  }, [isUnread, source]);

  const { number, state } = (open.conversation?.metadata?.pull_request ??
    {}) as Partial<PullRequestMetadata>;
  const lookUnlessShown = useEffectEvent(() => {
    const shown = view?.scopedPrInfo;
    if (view && (shown?.number !== number || shown?.state !== state)) void refresh();
  });
  // Others may have opened or merged it, of which nothing in the folder tells.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the news are that it is another one
  useEffect(() => {
    if (number) lookUnlessShown();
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
