/*
 * Decides between the list of changes, one opened change and one opened pull request, and runs the
 * Git actions for them. Checkouts and linked pull requests come from hooks, and
 * `getChangesPanelContent` turns them and the opened key into what is shown. User actions go
 * through `run`, which keeps the outcome for display, and navigation goes through `go`. Several
 * values are adjusted during rendering, and some are held still while an action runs, so that the
 * view doesn't jump halfway.
 */
import { ArrowLeft } from 'lucide-react';
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import type { GitOperation } from '../../../features/project-source/contract/git-actions';
import { Icon, PanelSkeleton } from '../../kit';
import { useLatestCallback } from '../../kit/use-latest-callback';
import type { RightRailBodyProps } from '../../screen-interfaces';
import { useStoredDraft } from '../../services/kept-texts/use-stored-draft';
import { GitActionResult } from '../git-context/git-action-result';
import {
  type GitActionConsent,
  type GitActionOutcome,
  useGitActions,
} from '../git-context/use-git-actions';
import { changeLists } from '../lists/change-lists';
import { listCommittedFiles, listUncommittedFiles } from '../lists/change-sets';
import { fileDiffs } from '../lists/file-diffs';
import { CreatePullRequestButton } from '../pull-requests/create-pull-request-button';
import { canCreatePullRequest } from '../pull-requests/pull-request-actions';
import { PullRequestDetail } from '../pull-requests/pull-request-detail';
import { PushRequiredNotices } from '../pull-requests/push-first-notices';
import { usePanelPullRequests } from '../pull-requests/use-panel-pull-requests';
import { CommittedChangesDetail, UncommittedChangesDetail } from './change-details';
import { ChangesList } from './changes-list';
import { EmptyChangesList } from './changes-notices';
import { replaceEmptyChangesWithNull } from './checkout-states';
import { getChangesPanelContent } from './open-change';
import { useCheckouts } from './use-checkouts';
import './changes-panel.css';

export type ChangesPanelProps = Omit<
  RightRailBodyProps,
  'projectId' | 'projectName' | 'pageMarking'
>;

interface DetailProps {
  title: string;
  /** Absent if there is no list to return to. */
  onBack?: () => void;
  children: ReactNode;
}

/** Shows an opened change, with a link back to the list of all changes. */
function ChangeDetail({ title, onBack, children }: DetailProps) {
  return (
    <section className="changes" aria-label={title}>
      {onBack && (
        <nav className="changes__breadcrumb" aria-label="Changes breadcrumb">
          <button type="button" onClick={onBack}>
            <Icon icon={ArrowLeft} size={14} />
            All changes
          </button>
          <span aria-hidden="true">/</span>
          <span aria-current="page">{title}</span>
        </nav>
      )}
      {children}
    </section>
  );
}

function OpenChangesPanel({ place, ...props }: ChangesPanelProps & { place: string }) {
  const { conversationId, projectPath, isPanelActive, onHeaderActionsChange } = props;
  // While another chat is loading, `props.conversation` still contains the previous chat.
  const conversation = props.conversation?.id === conversationId ? props.conversation : null;
  // `relist` is hoisted, but it reads `checkouts`, which is assigned below. The hook may therefore
  // call it only after this point, not while it is itself being called.
  const git = useGitActions({ ...props, relist });
  const { actionView, activeAction, runGitAction } = git;
  const checkouts = useCheckouts({ ...props, conversation }, actionView);
  const states = checkouts.map(({ state }) => state);
  const [outcome, setOutcome] = useState<GitActionOutcome | null>(null);
  const [message, setMessage] = useStoredDraft('commit', place);
  /** What the user has opened: the key of a change, or the URL of a pull request. Null shows the list. */
  const [openedKey, setOpenedKey] = useState<string | null>(null);
  const [hasBackButton, setHasBackButton] = useState(false);
  // Stays true once the list has been shown, so later loading doesn't replace the list with a
  // skeleton.
  const [isListed, setIsListed] = useState(false);
  const [searched, setSearched] = useState('');
  // Opening a pull request through this callback clears the search, whereas opening one from the
  // list keeps it for the way back.
  const linked = usePanelPullRequests(conversation, isPanelActive, (url) => {
    setSearched('');
    go(url);
  });

  const open = getChangesPanelContent(openedKey, {
    states,
    pullRequests: linked.entries,
    hasPullRequestWarning: Boolean(linked.warning),
    isChatLoaded: conversation !== null,
    wasListVisible: isListed,
  });
  // Setting state during rendering makes React render again at once. This ends only because
  // `getChangesPanelContent` returns the same key when it is given its own result.
  if (open.key !== openedKey) setOpenedKey(open.key);
  if (open.key === null && !open.isAwaited && !isListed) setIsListed(true);

  // Keeps the original `state` object beside the reduced values, because the opened checkout is
  // found by identity further down.
  const details = checkouts.map((checkout) => ({
    ...checkout,
    ...replaceEmptyChangesWithNull(checkout.state),
  }));
  const [first] = details;
  const local = first?.uncommitted?.changes;
  const ofBranch = first?.committed?.changes;
  const firstFile = useMemo(() => {
    const uncommittedFile = local && listUncommittedFiles(local)[0];
    if (uncommittedFile) return uncommittedFile;
    return ofBranch && listCommittedFiles(ofBranch)[0];
  }, [local, ofBranch]);
  // Compares the file by content, so a reread that yields equal objects doesn't trigger the effect
  // again.
  const firstFileKey = first && firstFile && JSON.stringify([first.source.key, firstFile]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key identifies the file and its version
  useEffect(() => {
    if (isPanelActive && first && firstFile) {
      // Loads the first diff in advance. Ignores errors, because the diff is loaded again when it is shown.
      fileDiffs.load(first.source, firstFile).catch(() => {});
    }
  }, [isPanelActive, firstFileKey]);

  // Refreshes the lists of all checkouts, not only the one on screen.
  function relist(): Promise<unknown> {
    return Promise.all(
      checkouts.map(({ source, state: { branch } }) => changeLists.refreshAll({ source, branch })),
    );
  }

  function go(key: string | null): void {
    setOutcome(null);
    setOpenedKey(key);
  }
  // Runs an action and stores its outcome. The draft is cleared whenever something was committed,
  // even if a later step such as the push failed, so the message isn't used twice. A created pull
  // request is shown instead of an outcome, unless there is more to do.
  async function run(operation: GitOperation, consent: GitActionConsent = {}) {
    setOutcome(null);
    const options = { commitMessage: message.trim(), ...consent };
    const result = await runGitAction(operation, options);
    if (result?.hasCommitted) setMessage('');
    const createdPullRequest = result?.ok && operation === 'create-pr' && result.pullRequest;
    if (createdPullRequest) linked.showCreated(createdPullRequest);
    if (!createdPullRequest || result?.hasMoreToDo) setOutcome(result);
  }

  // A stable callback, so that typing a commit message doesn't render the header button again.
  const createPullRequest = useLatestCallback(() => void run('create-pr'));
  const isOffered = canCreatePullRequest(actionView, ofBranch?.commitCount ?? 0);
  const [wasOffered, setWasOffered] = useState(isOffered);
  // Freezes the last offer while an action runs. If creation was offered and the view reports the
  // new pull request midway, `isOffered` turns false but `wasOffered` stays true, so the button
  // remains until the action ends.
  if (activeAction === null && wasOffered !== isOffered) setWasOffered(isOffered);
  // If the branch already has a pull request, the `create-pr` action just pushes and creates nothing.
  const isCreating = activeAction === 'create-pr' && wasOffered;
  const offersCreation = isCreating || isOffered;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the button only changes with these values
  useEffect(() => {
    onHeaderActionsChange(
      offersCreation && (
        <CreatePullRequestButton
          view={actionView}
          isCreating={isCreating}
          isBusy={activeAction !== null}
          onCreate={createPullRequest}
        />
      ),
    );
  }, [offersCreation, actionView, activeAction]);
  // The header belongs to the parent and would keep the button after this panel is gone.
  useEffect(() => () => onHeaderActionsChange(null), [onHeaderActionsChange]);

  const result = (
    <>
      {git.dialog}
      {outcome && (
        <GitActionResult
          outcome={outcome}
          onContinue={(operation, consent) => void run(operation, consent)}
          onDismiss={() => setOutcome(null)}
        />
      )}
      {offersCreation && (
        <PushRequiredNotices
          view={actionView}
          running={activeAction}
          onPush={(operation) => void run(operation)}
        />
      )}
    </>
  );
  const { pullRequest } = open;
  // The two flags should be opposites, so equality means that the button is outdated. The
  // correction waits until no action is running, and it can't repeat because the flags differ
  // afterwards.
  if (activeAction === null && hasBackButton === open.isOnlyOne) setHasBackButton(!open.isOnlyOne);
  const onBack = hasBackButton ? () => go(null) : undefined;

  if (conversation && pullRequest) {
    return (
      <ChangeDetail title={`PR #${pullRequest.number}`} onBack={onBack}>
        {result}
        <PullRequestDetail
          key={pullRequest.linkedUrl}
          {...{ ...props, git, pullRequest, conversationId: conversation.id, message, setMessage }}
          activityProjectId={linked.managedProjectOf(pullRequest.url)}
          activeWorktreeId={first?.state.id.replace(/^worktree:/, '') ?? null}
          hasUncommittedChanges={Boolean(first?.uncommitted)}
          isLoading={linked.isLoading}
          onRetry={linked.refresh}
        />
      </ChangeDetail>
    );
  }
  const shownCheckout = details.find(({ state }) => state === open.state);
  if (shownCheckout) {
    const { state, source, uncommitted, committed } = shownCheckout;
    const isCommitted = committed?.key === open.key;
    const place = { source, branch: state.branch };
    // Falls back to the project folder when the view has no Git facts, as during a rebase.
    const actionPath = actionView.git?.resolved_project_path ?? projectPath;
    // Commits run in the folder of the action view. For a worktree with another path the commit
    // form is left out, because it would commit somewhere else than the files shown.
    const mayCommit = state.isActive && (state.id === 'local' || state.path === actionPath);
    const commit = {
      disabled: actionView.commitDisabled,
      disabledReason: actionView.commitDisabled ? actionView.commitDisabledReason : undefined,
      running: activeAction,
      message,
      setMessage,
      run: (operation: GitOperation) => void run(operation),
    };
    return (
      <ChangeDetail
        title={isCommitted ? 'Committed changes' : 'Uncommitted changes'}
        onBack={onBack}
      >
        {result}
        {isCommitted ? (
          <CommittedChangesDetail key={open.key} {...place} changes={committed.changes} />
        ) : (
          uncommitted && (
            <UncommittedChangesDetail
              key={open.key}
              {...place}
              changes={uncommitted.changes}
              commit={mayCommit ? commit : undefined}
            />
          )
        )}
      </ChangeDetail>
    );
  }

  // A labelled checkout is listed even without changes, so the panel counts as empty only in the
  // layout without labels.
  const isEmpty =
    states.every(({ label }) => label === null) &&
    !first?.uncommitted &&
    !first?.committed &&
    linked.entries.length === 0;
  return (
    <section className="changes" aria-label="Changes">
      {result}
      {open.isAwaited && <PanelSkeleton label="Loading changes" variant="list" count={5} />}
      {!open.isAwaited && isEmpty && (
        <EmptyChangesList state={states[0]} hasOpenChat={Boolean(conversationId)} />
      )}
      {!open.isAwaited && !isEmpty && (
        <ChangesList
          states={states}
          pullRequests={linked.entries}
          warning={linked.warning}
          searched={searched}
          onSearch={setSearched}
          onSelect={go}
        />
      )}
    </section>
  );
}

/** Shows the changes in a chat's checkouts. The React key resets the panel's state when another chat is opened. */
export function ChangesPanel(props: ChangesPanelProps) {
  const { conversationId, projectPath, remoteConversationId } = props;
  // Also identifies the stored commit message. Opening another chat thus resets the opened key,
  // search and outcome, while the draft can be found again under the same place.
  const place = conversationId ?? remoteConversationId ?? projectPath ?? '';
  return <OpenChangesPanel key={place} place={place} {...props} />;
}
