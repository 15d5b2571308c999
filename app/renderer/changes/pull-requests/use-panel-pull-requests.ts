import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import type { PullRequestInfo } from '../../../features/project-source/contract/pull-requests';
import { usePullRequestLinks } from '../../pull-requests/pull-request-links';
import {
  isManagedPullRequestUrl,
  matchManagedPullRequestUrl,
} from '../../pull-requests/pull-request-url';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { projectQueryKey } from '../../services/placement/project-query';
import { createLinkedPullRequest, type LinkedPullRequest } from './linked-pull-requests';
import { useLinkedPullRequests } from './use-linked-pull-requests';
import { usePullRequestMergeDetection } from './use-merge-detection';

/** Returns the chat's pull requests, including one that was just created or that a link refers to. */
export function usePanelPullRequests(
  conversation: Conversation | null,
  isActive: boolean,
  /** Called to show the pull request with this URL. */
  openPullRequest: (url: string) => void,
) {
  const client = useQueryClient();
  const links = usePullRequestLinks();
  const [addedPullRequest, setAddedPullRequest] = useState<LinkedPullRequest | null>(null);
  const linked = useLinkedPullRequests(conversation, addedPullRequest, isActive);
  usePullRequestMergeDetection(conversation?.id ?? null, isActive, linked.refresh);

  const projectId = conversation?.project_id ?? '';
  const request = links?.request ?? null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: must handle each request only once
  useEffect(() => {
    if (!request || !links) return;
    const { url, managedBaseUrl } = request;
    if (matchManagedPullRequestUrl(url, projectId, managedBaseUrl) === url) {
      setAddedPullRequest(createLinkedPullRequest(url));
    }
    openPullRequest(url);
    links.requestDone();
  }, [request]);

  return {
    ...linked,
    /** Returns the project's ID if the pull request is on Vostrel Git, and null otherwise. */
    managedProjectOf: (url: string): string | null =>
      isManagedPullRequestUrl(url, projectId, links?.managedBaseUrl ?? null) ? projectId : null,
    showCreated({ url, number, title, state }: PullRequestInfo) {
      setAddedPullRequest(
        createLinkedPullRequest(url, { number, state, isOwn: true, ...(title && { title }) }),
      );
      openPullRequest(url);
      // Reloads the project, because creating the pull request may also have created the project's repository.
      void client.invalidateQueries({ queryKey: projectQueryKey(projectId) });
    },
  };
}
