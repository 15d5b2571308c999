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
import { useLatestCallback } from '../../kit/use-latest-callback';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { remoteHostConversationId } from '../../services/placement/conversation-placement';
import { type CheckoutLocation, useChangeSource } from '../source/change-source';
import {
  type AvailableGitActionsStore,
  createAvailableGitActionsStore,
} from './git-action-view-store';

interface GitContextValue {
  /** The possible git actions. Null while they are being read, and if no checkout is open. */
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
  /** Whether the project's files can be used. If not, no git state is read. */
  enabled?: boolean;
  conversation: Conversation | null;
  projectPath: string | null;
  /** The ID of the chat if it works on another computer, and null otherwise. */
  remoteConversationId: string | null;
}

const NOWHERE: CheckoutLocation = { projectPath: null, remoteConversationId: null };

/**
 * Returns the location of the checkout whose git state is shown. Ignores the local folder if the chat works on another
 * computer.
 */
export function getCheckoutLocation(openCheckout: OpenCheckout): CheckoutLocation {
  const { enabled = true, conversation, projectPath } = openCheckout;
  if (!enabled) return NOWHERE;
  const hostId = remoteHostConversationId(conversation);
  const isCloud = conversation?.host_runtime?.location === 'cloud';
  const remoteConversationId = isCloud ? hostId : openCheckout.remoteConversationId;
  if (!remoteConversationId && hostId) return NOWHERE;
  return { projectPath, remoteConversationId, conversationId: conversation?.id ?? null };
}

/**
 * How long to wait before reading a checkout again after an error. The first attempt often fails, because the main
 * process hasn't registered the folder yet.
 */
const RETRY_INTERVAL_MS = 5_000;

const nothingHeld = { view: null, isReading: false };
const noOwner: Pick<AvailableGitActionsStore, 'subscribe' | 'getSnapshot' | 'refresh'> = {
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
  const source = useChangeSource(getCheckoutLocation(open));
  const reportConversation = useLatestCallback(onConversationUpdated);
  const owner = useMemo(
    () => source && createAvailableGitActionsStore(source, reportConversation),
    [source, reportConversation],
  );
  const { runtime_id, runtime_generation, status } = open.conversation?.host_runtime ?? {};
  const hostRuntimeKey = [runtime_id, runtime_generation, status].join(':');
  const { subscribe, getSnapshot, refresh } = owner ?? noOwner;
  const { view, isReading } = useSyncExternalStore(subscribe, getSnapshot);
  const isFolderMissing = view?.errorCode === 'WORKTREE_MISSING';
  // If the chat is on another computer, reads the checkout again whenever the chat was updated, because that computer
  // doesn't report changed files.
  const chatUpdatedAt = source?.followActionView ? null : open.conversation?.updated_at;
  // If the folder is missing, treats its git state as unknown, so that it is requested regularly. This is necessary
  // because no event reports when the folder is restored.
  const isKnown = view?.git && !isFolderMissing;
  const isFinal = isKnown || view?.notARepo || view?.errorCode === 'FORBIDDEN';
  const needsRetry = view !== null && !isFinal && !view.isReadingPublishState && !view.isRefreshing;
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: must also start again when the other values change
  useEffect(() => owner?.begin(), [owner, hostRuntimeKey, isFolderMissing, chatUpdatedAt, attempt]);
  useEffect(() => {
    if (!needsRetry || !source?.followActionView) return;
    const timer = window.setInterval(() => setAttempt((count) => count + 1), RETRY_INTERVAL_MS);
    return () => window.clearInterval(timer);
  }, [needsRetry, source]);

  const { number, state } = (open.conversation?.metadata?.pull_request ??
    {}) as Partial<PullRequestMetadata>;
  const refreshIfOutdated = useEffectEvent(() => {
    const pullRequest = view?.scopedPrInfo;
    if (view && (pullRequest?.number !== number || pullRequest?.state !== state)) void refresh();
  });
  // Another user may have opened or merged the pull request, which changes nothing in the folder.
  // biome-ignore lint/correctness/useExhaustiveDependencies: must run whenever the pull request or its state changes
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
