import { createContext, type ReactNode, useCallback, useContext, useMemo, useState } from 'react';
import type { ConversationWorktrees } from '../../features/project-source/contract/conversation-record';
import type { PullRequestMetadata } from '../../features/project-source/contract/pull-requests';
import type { Conversation } from '../services/cloud/conversations/conversation';
import type { Project } from '../services/cloud/projects/project';
import {
  isManagedPullRequestUrl,
  matchConversationPullRequest,
  matchManagedPullRequestUrl,
} from './pull-request-url';
import { useManagedForgeBase } from './use-managed-forge-base';

interface OpenRequest {
  /** The ID of the conversation in which the user clicked the link. */
  scope: string;
  url: string;
  /** Increases with each click, so that a second click on the same link opens it again. */
  sequence: number;
}

interface PullRequestLinks {
  managedBaseUrl: string | null;
  /** If the link leads to a pull request of this conversation, returns the URL of that pull request, otherwise null. */
  resolve(link: string): string | null;
  open(url: string): void;
  /**
   * The pull request that the side panel must open, because the user has just clicked a link to it. Null if there is
   * none.
   */
  request: (OpenRequest & { managedBaseUrl: string | null }) | null;
  requestDone(): void;
}

const LinksContext = createContext<PullRequestLinks | null>(null);

export const usePullRequestLinks = (): PullRequestLinks | null => useContext(LinksContext);

function pullRequestsOf(conversation: Conversation | null): PullRequestMetadata[] {
  const metadata = conversation?.metadata as
    | { worktrees?: ConversationWorktrees | null; pull_request?: PullRequestMetadata | null }
    | null
    | undefined;
  const inWorktrees = (metadata?.worktrees?.items ?? []).map((item) => item.pull_request);
  return [...inWorktrees, metadata?.pull_request].filter((pullRequest) => pullRequest != null);
}

/** Makes links to the conversation's own pull requests open inside the application. */
export function PullRequestLinkProvider({
  conversation,
  project,
  onOpen,
  children,
}: {
  conversation: Conversation | null;
  project: Project | null;
  /** Shows the pull request. */
  onOpen(url: string): void;
  children: ReactNode;
}) {
  const conversationId = conversation?.id;
  const projectId = conversation?.project_id ?? '';
  const managedBaseUrl = useManagedForgeBase(project?.id === projectId ? project : null);
  const [request, setRequest] = useState<OpenRequest | null>(null);

  const [urls, aliases] = useMemo(() => {
    const pullRequests = pullRequestsOf(conversation);
    return [
      pullRequests.map(({ url }) => url),
      new Map(pullRequests.map(({ url, url_aliases }) => [url, url_aliases ?? []])),
    ];
  }, [conversation]);

  const resolve = useCallback(
    (link: string) =>
      matchConversationPullRequest(link, urls, aliases) ??
      matchManagedPullRequestUrl(link, projectId, managedBaseUrl),
    [urls, aliases, projectId, managedBaseUrl],
  );
  const open = useCallback(
    (url: string) => {
      const isManaged = matchManagedPullRequestUrl(url, projectId, managedBaseUrl) === url;
      if (!conversationId || !(urls.includes(url) || isManaged)) return;
      setRequest((previousRequest) => ({
        scope: conversationId,
        url,
        sequence: (previousRequest?.sequence ?? 0) + 1,
      }));
      onOpen(url);
    },
    [conversationId, urls, projectId, managedBaseUrl, onOpen],
  );

  const links = useMemo(() => {
    const isCurrent =
      request !== null &&
      request.scope === conversationId &&
      (urls.includes(request.url) ||
        isManagedPullRequestUrl(request.url, projectId, managedBaseUrl));
    return {
      managedBaseUrl,
      resolve,
      open,
      request: isCurrent ? { ...request, managedBaseUrl } : null,
      requestDone: () => setRequest(null),
    };
  }, [managedBaseUrl, resolve, open, request, conversationId, urls, projectId]);
  return <LinksContext value={links}>{children}</LinksContext>;
}
