/*
 * Brings together the git state, the move between the cloud and this computer, and the caller's
 * inputs, and derives from them the bar, the message above the composer and the repair button.
 * Repairs and retries go through run(), which disables the buttons and stores the resulting
 * message together with the chat and state it belongs to. The message is shown only while that
 * subject is still current. Effects open previews and reload messages after a move. The bar is
 * memoized because the composer renders again with it.
 */
import { type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { getErrorMessage } from '../../../../base/common/message-of';
import { FOLDER_GONE } from '../../../../base/common/missing-folder-message';
import { isCloudAuthority } from '../../../shared/runtime-handoff';
import { hostErrorLabel } from '../../conversation/runtime/host-error-label';
import type { RuntimeHandoffView } from '../../handoff/runtime-handoff-view';
import { toast } from '../../kit';
import { useLatest } from '../../kit/use-latest';
import { useLatestCallback } from '../../kit/use-latest-callback';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { remoteHostConversationId } from '../../services/placement/conversation-placement';
import { usePlatform } from '../../services/platform/platform-provider';
import { useGitContext } from '../git-context/git-context-provider';
import { rewordGitError } from '../git-context/reword-git-error';
import { GitContextBar } from './git-context-bar';
import { CloudHandoffStatus, getNoticeAboveComposer } from './handoff-status';
import { useOpenPreviewAutomatically } from './use-automatic-preview';

/** The button that restores a chat's missing worktree. */
export interface WorktreeRepairAction {
  disabled: boolean;
  onClick(): void;
}

export interface GitContextBarInputs {
  conversation: Conversation | null;
  projectPath: string | null;
  /**
   * Takes precedence over the remote id that is derived from the conversation.
   */
  remoteConversationId: string | null;
  runtimeHandoff: RuntimeHandoffView;
  isProjectResolving: boolean;
  onProjectRetry?(): void;
  /** Whether git actions are currently disabled for the project. */
  areGitActionsDisabled: boolean;
  isAgentBusy: boolean;
  onConversationUpdated(conversation: Conversation): void;
  /** Shows a page in the browser of the side panel. Resolves to false if the chat has no browser. */
  openPage(url: string): Promise<boolean>;
  /**
   * Additional controls at the end of the bar. Must be memoized, because the composer is rendered again whenever this
   * element changes.
   */
  trailingControls?: ReactNode;
  /**
   * Called after a repaired worktree and when a move has ended. If it rejects, neither of them is
   * undone.
   */
  onMessagesChanged(): Promise<unknown>;
}

const NOT_REPAIRED = 'Failed to repair worktree.';

/**
 * Returns the bar under the prompt, the message above the composer, and the button that restores a missing worktree.
 */
export function useGitContextBar(inputs: GitContextBarInputs) {
  const { conversation, projectPath, runtimeHandoff, isProjectResolving } = inputs;
  const platform = usePlatform();
  const context = useGitContext();
  const { git, errorCode, actionView } = context;
  const remoteId = inputs.remoteConversationId ?? remoteHostConversationId(conversation);
  // Identifies the chat and its folder. Missing parts become empty strings, so a chat 'c1' in '/p'
  // without a remote id gives 'c1', '/p' and an empty last line.
  const place = [conversation?.id, projectPath, remoteId].join('\n');
  const [isBusy, setIsBusy] = useState(false);
  const isMissing = git?.mode === 'worktree' && errorCode === 'WORKTREE_MISSING';
  // Includes whether the worktree is missing, so that a message about the missing folder
  // disappears once the folder is back.
  const subject = `${place}\n${isMissing}`;
  const [lastNotice, setLastNotice] = useState<{ subject: string; notice: string } | null>(null);

  const [isRepaired, setIsRepaired] = useState(false);
  // Resets the flag during rendering as soon as the git state no longer reports a missing
  // worktree. If the worktree is lost again later, the button can then appear again.
  if (isRepaired && !isMissing) setIsRepaired(false);
  const isCloudActive =
    conversation?.host_runtime?.location === 'cloud' || isCloudAuthority(runtimeHandoff);
  const isBlocked =
    inputs.areGitActionsDisabled || isProjectResolving || runtimeHandoff.isWaking || isBusy;
  // Hides the button right after a successful repair, because the git state may still report the
  // missing worktree until it has been refreshed.
  const isRepairable =
    isMissing && !isRepaired && git.repo_root && conversation?.access_role !== 'collaborator';

  /** Runs an action, and then shows the message that it returns. The buttons are disabled in the meantime. */
  async function run(work: () => Promise<string | null>): Promise<void> {
    setIsBusy(true);
    setLastNotice(null);
    // A rejection becomes a message too, so the line that enables the buttons again is reached in
    // either case.
    const notice = await work().catch(getErrorMessage);
    // This is the subject from when the action started. If the user has opened another chat since
    // then, the message doesn't appear there.
    if (notice) setLastNotice({ subject, notice });
    setIsBusy(false);
  }

  const repair = () =>
    run(async () => {
      if (!git || !conversation || !projectPath) return NOT_REPAIRED;
      // Turns a rejected call into the same shape as a reported failure, so that both are reworded
      // in one place below. The empty code keeps it from being taken for a missing worktree.
      const response = await platform
        .moveConversationToWorktree({
          conversationId: conversation.id,
          projectPath: git.repo_root || projectPath,
          branch: git.branch,
          baseBranch: git.base_branch || git.branch,
          repair: true,
        })
        .catch((error) => ({ success: false as const, error: getErrorMessage(error), code: '' }));
      if (!response.success) {
        return response.code === 'WORKTREE_MISSING'
          ? FOLDER_GONE
          : rewordGitError(response.error, NOT_REPAIRED);
      }
      setIsRepaired(true);
      inputs.onConversationUpdated(response.conversation as Conversation);
      // Isn't awaited, so the buttons don't stay disabled until the refresh ends.
      void context.refreshGitContext();
      // The repair itself has succeeded by now, so a failure to reload the messages is only logged
      // and not shown as a failed repair.
      inputs.onMessagesChanged().catch((error) => {
        console.error('[GitContextBar] Failed to refresh messages after worktree switch', error);
      });
      const { resolvedProjectPath, branch } = response.context;
      // Tells the user only if the chat ended up in a different folder. For example, a move from
      // '/w/a' to '/w/b' on the same branch says that the previous folder was not deleted.
      if (resolvedProjectPath !== git.resolved_project_path) {
        const explanation =
          branch === git.branch
            ? 'The chat’s previous folder was not deleted.'
            : 'The chat’s previous branch no longer exists.';
        toast.info(`This chat now works in ${resolvedProjectPath}. ${explanation}`);
      }
      return null;
    });

  const retry = () =>
    run(async () => {
      const gitState = await context.refreshGitContext();
      if (gitState) return null;
      const label = hostErrorLabel(errorCode, remoteId !== null);
      return label ?? actionView?.commitDisabledReason ?? null;
    });
  const latestInputs = useLatest(inputs);
  const onGitRetry = useLatestCallback(() => void retry());
  // Trying again wouldn't help if the folder isn't a repository or access is forbidden, so no
  // retry is offered then.
  const isFinal = context.notARepo || errorCode === 'FORBIDDEN';
  const mayRetry = actionView && !git && !context.isRefreshing && !isFinal && !isProjectResolving;

  // Stricter than isBlocked: a repair changes the folder in which the chat works, so it also waits
  // for the agent and for a move, and isn't possible while the chat is in the cloud.
  const isInUse = isBlocked || inputs.isAgentBusy || runtimeHandoff.isBusy || isCloudActive;
  const worktreeRepair: WorktreeRepairAction | null = isRepairable
    ? { disabled: isInUse || !projectPath || !git.branch, onClick: () => void repair() }
    : null;
  const { onProjectRetry, trailingControls } = inputs;
  const { locationPending, isWaking, cloudPreviewUrl } = runtimeHandoff;
  // Applies only to chats without a remote id. The message comes from the current state, so it
  // stays until the state changes, and it replaces the result of the last action.
  const isFolderGone = !git && errorCode === 'WORKTREE_MISSING' && remoteId === null;
  const currentNotice = lastNotice?.subject === subject ? lastNotice.notice : null;
  const ownNotice = isFolderGone ? FOLDER_GONE : currentNotice;
  const notice = getNoticeAboveComposer(runtimeHandoff, ownNotice);
  useOpenPreviewAutomatically(runtimeHandoff, place, inputs.openPage);

  // Starts with the current value, so that opening a chat that isn't moving doesn't reload its
  // messages. Only a change of isBusy from true to false does, whether or not the move succeeded.
  const wasMoving = useRef(runtimeHandoff.isBusy);
  useEffect(() => {
    const hasArrived = wasMoving.current && !runtimeHandoff.isBusy;
    wasMoving.current = runtimeHandoff.isBusy;
    if (hasArrived)
      latestInputs()
        .onMessagesChanged()
        .catch(() => {});
  }, [runtimeHandoff.isBusy, latestInputs]);

  const { openExternal } = platform;
  const openPreview = useCallback(async () => {
    // Reads openPage before waiting, so the page opens in the browser of the chat in which the
    // user clicked, even if they switch chats in the meantime.
    const { openPage, runtimeHandoff: handoff } = latestInputs();
    const url = await handoff.refreshPreview();
    if (!url) return;
    const isOpened = await openPage(url);
    // The chat has no browser of its own, so the page opens outside the app.
    if (!isOpened) openExternal(url);
  }, [latestInputs, openExternal]);
  // Any message of the bar's own hides the preview button, as does a chat that isn't active in the
  // cloud.
  const isPreviewOffered = !ownNotice && isCloudActive && cloudPreviewUrl !== null;
  const hasPlace = Boolean(projectPath ?? remoteId);
  const isRemoteProject = remoteId !== null;
  const isGitRetryOffered = mayRetry && !isBusy;
  // Memoized, so that the composer isn't rendered again while the bar stays the same.
  const bar = useMemo(
    () => (
      <GitContextBar
        {...{ conversation, hasPlace, isRemoteProject, locationPending, onProjectRetry }}
        isCloudActive={isCloudActive}
        onOpenPreview={isPreviewOffered ? () => void openPreview() : undefined}
        handoffStatus={
          <CloudHandoffStatus
            handoff={runtimeHandoff}
            isComposerNoticeShown={ownNotice !== null}
            onRetry={() => void runtimeHandoff.retryRecovery()}
          />
        }
        onGitRetry={isGitRetryOffered ? onGitRetry : undefined}
        isProjectRetryDisabled={isWaking}
        isGitRetryDisabled={isBlocked}
        trailingControls={trailingControls}
      />
    ),
    [
      conversation,
      hasPlace,
      isRemoteProject,
      locationPending,
      onProjectRetry,
      isWaking,
      isGitRetryOffered,
      onGitRetry,
      isBlocked,
      trailingControls,
      isCloudActive,
      isPreviewOffered,
      openPreview,
      runtimeHandoff,
      ownNotice,
    ],
  );
  return { notice, worktreeRepair, bar };
}
