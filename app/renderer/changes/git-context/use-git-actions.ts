import { useRef, useState } from 'react';
import { getErrorMessage } from '../../../../base/common/message-of';
import type {
  GitActionRequest,
  GitOperation,
} from '../../../features/project-source/contract/git-actions';
import type { PullRequestInfo } from '../../../features/project-source/contract/pull-requests';
import { useOptionalUserPreferences } from '../../account/preferences/user-preferences';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { remoteHostConversationId } from '../../services/placement/conversation-placement';
import { useChangeSource } from '../source/change-source';
import {
  COMMIT_NOTICE_DELAY_MS,
  showHostApprovalNoticeIfSlow,
} from '../source/host-approval-notice';
import { defaultGitActionView } from './default-git-action-view';
import { useGitContext } from './git-context-provider';
import { rewordGitError } from './reword-git-error';
import { useAskToCommitUserChanges } from './use-own-files-question';

const MAX_USER_TEXT_LENGTH = 8000;
const FAILED = 'Git action failed.';
export const AGENT_RESOLVES_CONFLICTS =
  'Removing these commits caused conflicts. The agent has been asked to resolve them.';

/** The result of a git action, with a message for the user. */
export interface GitActionOutcome {
  ok: boolean;
  message: string;
  /** Whether the action succeeded, but the user still has to do something. */
  hasMoreToDo?: boolean;
  /** Whether the action has created a commit. If not, the user's commit message is still needed. */
  hasCommitted?: boolean;
  nextStep?: GitActionNextStep;
  /** What the user has decided during the action. Pass it to the next action, so that the user isn't asked again. */
  consent?: GitActionConsent;
  /** The current state of the pull request that the action was about. */
  pullRequest?: PullRequestInfo;
}

export interface GitActionConsent {
  sendsOwnCommits?: boolean;
  includesUncommittedFiles?: boolean;
  leavesTakenBack?: boolean;
}

export interface GitActionNextStep extends GitActionConsent {
  label: string;
  operation: GitOperation;
}

const DROP_REMOVED_COMMITS = { label: 'Continue without these commits', leavesTakenBack: true };
const NEXT_STEPS = new Map<string | undefined, GitActionConsent & { label: string }>([
  ['OWN_COMMITS', { label: 'Push anyway', sendsOwnCommits: true }],
  ['TAKEN_BACK', DROP_REMOVED_COMMITS],
]);

type ActionOptions = Pick<GitActionRequest, 'prHeadSha' | 'commitMessage' | 'isPushedNext'> &
  GitActionConsent;

/** The user's answers to the questions that an action has asked so far. */
type Answers = Pick<GitActionRequest, 'ownFiles' | 'includesUncommittedFiles'>;

interface GitActionInputs {
  conversation: Conversation | null;
  projectPath: string | null;
  /** Returns the user's last prompt, which can be used for the title of a pull request. */
  latestUserText(): string | null;
  onAskAgent?(prompt: string): void;
  isAgentBusy?(): boolean;
  /** Reloads the lists of changed files after a git action. */
  relist?(): Promise<unknown>;
}

/**
 * Returns which git actions are possible in the chat's checkout, and a function that runs them. Only one action runs at
 * a time.
 */
export function useGitActions(inputs: GitActionInputs) {
  const { conversation, projectPath, latestUserText, relist } = inputs;
  const context = useGitContext();
  const preferences = useOptionalUserPreferences()?.preferences;
  const source = useChangeSource({
    projectPath,
    remoteConversationId: remoteHostConversationId(conversation),
    conversationId: conversation?.id ?? null,
  });
  const { ask, dialog } = useAskToCommitUserChanges();
  const isRunning = useRef(false);
  const [activeAction, setActiveAction] = useState<GitOperation | null>(null);
  const [unknownView] = useState(defaultGitActionView);
  const actionView = context.actionView ?? unknownView;

  /** Runs a git action. Returns null if it wasn't started, because another one is running or the user has canceled. */
  async function runGitAction(
    operation: GitOperation,
    {
      prHeadSha,
      commitMessage,
      isPushedNext,
      sendsOwnCommits,
      leavesTakenBack,
      includesUncommittedFiles,
    }: ActionOptions = {},
  ): Promise<GitActionOutcome | null> {
    if (isRunning.current || !source) return null;
    const prNumber = actionView.scopedPrInfo?.number;
    if (operation === 'merge-pr' && !prNumber) {
      return { ok: false, message: 'No open PR found for the current branch.' };
    }
    if (leavesTakenBack && inputs.isAgentBusy?.()) {
      const message =
        'The agent is still working. Wait until the agent has finished, then try again.';
      return { ok: false, message, nextStep: { ...DROP_REMOVED_COMMITS, operation } };
    }
    isRunning.current = true;
    setActiveAction(operation);
    let answers: Answers =
      includesUncommittedFiles === undefined ? {} : { includesUncommittedFiles };
    const run = (step = operation) => {
      const running = source.runAction({
        operation: step,
        ...(operation === 'merge-pr' && { prNumber, prHeadSha }),
        ...(commitMessage && { commitMessage }),
        ...(isPushedNext && { isPushedNext }),
        ...answers,
        ...(sendsOwnCommits && { sendsOwnCommits }),
        conversationTitle: conversation?.title ?? null,
        expectedBranch: actionView.git?.branch || undefined,
        latestUserText: latestUserText()?.trim().slice(0, MAX_USER_TEXT_LENGTH) || undefined,
        defaultModelSelection:
          conversation?.model_selection ?? preferences?.default_model_selection,
      });
      const isCommit = operation.startsWith('commit');
      const patience = isCommit ? COMMIT_NOTICE_DELAY_MS : undefined;
      return showHostApprovalNoticeIfSlow(conversation, running, patience);
    };
    try {
      const removal = leavesTakenBack ? await run('leave-taken-back') : null;
      const failedRemoval = removal && !removal.success ? removal : null;
      if (failedRemoval?.code === 'TAKEN_BACK_CONFLICTS') {
        inputs.onAskAgent?.(failedRemoval.error ?? '');
        return { ok: false, message: AGENT_RESOLVES_CONFLICTS };
      }
      let response = failedRemoval ?? (await run());
      while (!response.success && (response.uncommittedFiles || response.ownFiles)) {
        const answer = await ask(response);
        if (!answer) return null;
        answers = {
          ...answers,
          ...(response.uncommittedFiles
            ? { includesUncommittedFiles: answer.takesAlong }
            : { ownFiles: answer }),
        };
        response = await run();
      }
      const { ownFiles: _, ...consent } = answers;
      if (!response.success) {
        // If the files are on another computer, requests their state again after a failure. No event would trigger
        // this, because that computer doesn't report changes.
        if (source.isRemote) {
          void context.refreshGitContext();
          void relist?.();
        }
        const message = rewordGitError(response.error ?? '', FAILED);
        const nextStep = NEXT_STEPS.get(response.code);
        return {
          ok: false,
          message,
          ...(nextStep && { nextStep: { ...nextStep, ...consent, operation } }),
        };
      }
      void context.refreshGitContext();
      await relist?.();
      const message = response.message || 'Git action completed.';
      const { hasMoreToDo, hasCommitted, pr } = response;
      return {
        ok: true,
        message,
        ...(hasMoreToDo && { hasMoreToDo }),
        ...(hasCommitted && { hasCommitted }),
        ...(pr && { pullRequest: pr }),
        ...(Object.keys(consent).length > 0 && { consent }),
      };
    } catch (error) {
      return { ok: false, message: rewordGitError(getErrorMessage(error), FAILED) };
    } finally {
      isRunning.current = false;
      setActiveAction(null);
    }
  }

  return { actionView, activeAction, runGitAction, dialog };
}
