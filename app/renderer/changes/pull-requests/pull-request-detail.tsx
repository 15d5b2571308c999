import { GitCommitHorizontal } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import type { GitOperation } from '../../../features/project-source/contract/git-actions';
import { useAccountAvatar } from '../../identity/account-avatar';
import { Button, ErrorBanner, Icon, PanelSkeleton } from '../../kit';
import type { RightRailBodyProps } from '../../screen-interfaces';
import { type CommitMessage, CommitMessageField } from '../git-context/commit-message-field';
import { GitActionResult } from '../git-context/git-action-result';
import type {
  GitActionConsent,
  GitActionOutcome,
  useGitActions,
} from '../git-context/use-git-actions';
import { getUrlIfOnGitHub } from './github-url';
import { isMerged, type LinkedPullRequest, parsePullRequestState } from './linked-pull-requests';
import {
  type CheckoutStatus,
  findChangesMissingFromPullRequest,
  needsPullRequestSync,
} from './pull-request-actions';
import { usePullRequestDetails } from './use-pull-request';
import { PullRequestHeader } from './view/pull-request-header';
import { PullRequestDetailView } from './view/pull-request-view';

const NOT_FOUND =
  'Vostrel can’t load this pull request. Open it on the website that hosts this repository.';

/** The prompt for the agent if the pull request has conflicts with its base branch. */
const SYNC_PROMPT =
  'Sync this pull request with its base branch and address the remaining changes.';

/** Commits, and then pushes. If the branch already has a pull request, `create-pr` only pushes to it. */
const COMMIT: GitOperation[] = ['commit', 'create-pr'];

/**
 * Tells the user that the pull request conflicts with its base branch, and that the agent can resolve these conflicts.
 */
function PullRequestSyncNotice({ onSync }: { onSync?: () => void }) {
  return (
    <ErrorBanner
      tone="warning"
      title="There are more changes from this PR that need to be addressed."
      description="This PR needs to be synced before it can be merged."
      action={
        onSync && {
          label: 'Sync with agent',
          variant: 'secondary',
          size: 'sm',
          onClick: onSync,
        }
      }
    />
  );
}

interface PullRequestDetailProps
  extends Pick<
      RightRailBodyProps,
      'isPanelActive' | 'onPrefillPrompt' | 'onAddSelectedTextPill' | 'viewer'
    >,
    Omit<CheckoutStatus, 'view'>,
    CommitMessage {
  conversationId: string;
  pullRequest: LinkedPullRequest;
  /** The project's ID if the pull request is on Vostrel Git, and null otherwise. */
  activityProjectId: string | null;
  isLoading: boolean;
  git: ReturnType<typeof useGitActions>;
  onRetry(): void;
}

/** Shows one of the chat's pull requests, and what can be done with it from the chat's checkout. */
export function PullRequestDetail(props: PullRequestDetailProps) {
  const { conversationId, pullRequest, isPanelActive, git, viewer, onPrefillPrompt } = props;
  const { message, setMessage } = props;
  const { number, url, isConfirmed } = pullRequest;
  const { actionView: view, activeAction, runGitAction } = git;
  const place = { conversationId, url: pullRequest.linkedUrl, number };
  // Doesn't load details before the pull request is confirmed, because they could belong to a pull request with the
  // same number in another repository.
  const loaded = usePullRequestDetails(place, isPanelActive && isConfirmed);
  const [outcome, setOutcome] = useState<GitActionOutcome | null>(null);
  const picture = useAccountAvatar(viewer?.picture);

  const details = loaded.details && {
    ...loaded.details,
    ...(isConfirmed && isMerged(pullRequest) && { state: 'Merged' as const }),
  };
  const { refresh, isFresh } = loaded;
  // The latest commit that we know of on the pull request. The loaded details may be older.
  const sentHead = view.scopedPrInfo?.number === number ? view.scopedPrInfo.headSha : undefined;
  const hasNewHead = Boolean(sentHead && details?.headSha && sentHead !== details.headSha);
  const listedState = isConfirmed && parsePullRequestState(pullRequest.state);
  const isOutdated = hasNewHead || Boolean(details && listedState && listedState !== details.state);
  // biome-ignore lint/correctness/useExhaustiveDependencies: must refresh once for each detected change
  useEffect(() => {
    if (isOutdated) refresh();
  }, [isOutdated, sentHead, listedState]);

  if (!details) {
    const error = isConfirmed || props.isLoading ? loaded.error : NOT_FOUND;
    return (
      <div className="request">
        <PullRequestHeader
          number={number}
          title={pullRequest.isTitleAwaited ? null : pullRequest.title}
          githubUrl={getUrlIfOnGitHub(url)}
          state={parsePullRequestState(pullRequest.state)}
          details={null}
        />
        {error === null ? (
          <PanelSkeleton label="Loading PR details" variant="text" count={6} />
        ) : (
          <ErrorBanner
            title={error}
            action={{ label: 'Retry', onClick: isConfirmed ? refresh : props.onRetry }}
          />
        )}
      </div>
    );
  }

  const { belongsToCheckout, missing } = findChangesMissingFromPullRequest(pullRequest, {
    ...props,
    view,
  });
  const needsSync = needsPullRequestSync(details);
  const isOpen = details.state === 'Open';
  // Hides errors of earlier actions once the pull request is merged.
  const shownOutcome = outcome?.ok || details.state !== 'Merged' ? outcome : null;

  async function run(operations: GitOperation[], consent: GitActionConsent = {}): Promise<void> {
    // Hides the error of an earlier action immediately. A success message stays until the next result, so that the
    // layout stays the same.
    setOutcome((shown) => (shown?.ok ? shown : null));
    let shownResult: GitActionOutcome | null = null;
    let currentConsent = consent;
    for (const operation of operations) {
      const isCommit = operation === 'commit';
      const result = await runGitAction(operation, {
        prHeadSha: details?.headSha,
        ...currentConsent,
        ...(isCommit && { commitMessage: message.trim(), isPushedNext: true }),
      });
      if (!result) break;
      currentConsent = { ...currentConsent, ...result.consent };
      if (isCommit && result.hasCommitted) setMessage('');
      // If the user wants to push only existing commits, nothing was committed, so only the result of the push matters.
      const pushesOnlyCommits = currentConsent.includesUncommittedFiles === false;
      shownResult = result.ok && shownResult && !pushesOnlyCommits ? shownResult : result;
      if (operation === 'merge-pr' && result.pullRequest?.state === 'MERGED') loaded.markMerged();
      if (!result.ok) break;
    }
    setOutcome(shownResult);
    // Loads the details again, because the action may have changed whether the pull request can be merged.
    refresh();
  }

  const commitBlock = view.commitDisabled ? view.commitDisabledReason : undefined;
  const isRunning = activeAction !== null;
  const isMerging = activeAction === 'merge-pr';
  const action = (label: string, running: string, operations: GitOperation[], reason?: string) => (
    <Button
      size="sm"
      disabled={isRunning || reason !== undefined}
      disabledReason={reason}
      onClick={() => void run(operations)}
    >
      <Icon icon={GitCommitHorizontal} size={14} />
      {activeAction && operations.includes(activeAction) ? running : label}
    </Button>
  );
  const actions: Record<'changes' | 'commits', () => ReactNode> = {
    changes: () => (
      <form
        className="merge-box__commit"
        onSubmit={(event) => {
          event.preventDefault();
          if (!isRunning && !commitBlock) void run(COMMIT);
        }}
      >
        <CommitMessageField {...{ message, setMessage }} disabled={isRunning} />
        {action('Commit changes', 'Committing…', COMMIT, commitBlock)}
      </form>
    ),
    commits: () => action('Update pull request', 'Updating…', ['create-pr']),
  };

  return (
    <PullRequestDetailView
      place={place}
      githubUrl={getUrlIfOnGitHub(url)}
      details={details}
      activityProjectId={props.activityProjectId}
      commenter={viewer && { ...viewer, picture }}
      onAddSelectedTextPill={props.onAddSelectedTextPill}
      notices={
        (needsSync || shownOutcome || loaded.error) && (
          <>
            {needsSync && <PullRequestSyncNotice onSync={() => onPrefillPrompt(SYNC_PROMPT)} />}
            {loaded.error && (
              <ErrorBanner
                tone="warning"
                title="This pull request may be out of date"
                description={loaded.error}
                action={{ label: 'Retry', onClick: refresh }}
              />
            )}
            {shownOutcome && (
              <GitActionResult
                outcome={shownOutcome}
                onContinue={(operation, consent) => void run([operation], consent)}
                onDismiss={() => setOutcome(null)}
              />
            )}
          </>
        )
      }
      actions={isOpen && missing ? actions[missing]() : undefined}
      merge={{
        // Keeps the merge button visible while the merge is running.
        available:
          isOpen &&
          (isMerging ||
            (isFresh && belongsToCheckout && !missing && !needsSync && !view.mergePrDisabled)),
        running: isMerging,
        disabled: isRunning,
        run: () => void run(['merge-pr']),
      }}
    />
  );
}
