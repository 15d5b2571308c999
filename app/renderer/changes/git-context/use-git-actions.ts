import { useRef, useState } from 'react';
import { messageOf } from '../../../../base/common/message-of';
import type {
  GitActionRequest,
  GitOperation,
  OwnFilesAnswer,
} from '../../../features/project-source/contract/git-actions';
import type { PullRequestInfo } from '../../../features/project-source/contract/pull-requests';
import { useOptionalUserPreferences } from '../../account/preferences/user-preferences';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { remoteHostConversationId } from '../../services/placement/conversation-placement';
import { useChangeSource } from '../source/change-source';
import { AFTER_WORDING_MS, whileHostIsAsked } from '../source/while-host-is-asked';
import { defaultGitActionView } from './default-git-action-view';
import { useGitContext } from './git-context-provider';
import { rewordGitError } from './reword-git-error';
import { useOwnFilesQuestion } from './use-own-files-question';

const LONGEST_USER_TEXT = 8000;
const FAILED = 'Git action failed.';
export const CONFLICTS_WITH_CHAT =
  'That conflicts with this chat’s work. Its agent has been asked to go on without it.';

/** How an action has ended, in a sentence for the user. */
export interface GitActionOutcome {
  ok: boolean;
  message: string;
  /** Something is left to the user. */
  hasMoreToDo?: boolean;
  /** How it can go on, once the user says so. */
  wayOn?: WayOn;
  /** The one that the action was about, as it is now. */
  pullRequest?: PullRequestInfo;
}

/** What he says where his own commits keep an action from being done. */
export interface Consent {
  sendsOwnCommits?: boolean;
  /** The chat goes on without what he has taken back on his branch. */
  leavesTakenBack?: boolean;
}

export interface WayOn extends Consent {
  label: string;
  operation: GitOperation;
}

const LEAVE = { label: 'Go on without it', leavesTakenBack: true };
const WAYS_ON = new Map<string | undefined, Consent & { label: string }>([
  ['OWN_COMMITS', { label: 'Send them, too', sendsOwnCommits: true }],
  ['TAKEN_BACK', LEAVE],
]);

type ActionWish = Pick<GitActionRequest, 'prHeadSha' | 'commitMessage'> & Consent;

interface GitActionInputs {
  conversation: Conversation | null;
  projectPath: string | null;
  /** What the user has asked for last: a pull request may be called after it. */
  latestUserText(): string | null;
  onAskAgent?(prompt: string): void;
  isAgentBusy?(): boolean;
  /** Reads the lists of changes anew: whoever hears that all is done must not see what was before. */
  relist?(): Promise<unknown>;
}

/** What can be done with the chat's checkout, and the doing; one action at a time. */
export function useGitActions(inputs: GitActionInputs) {
  const { conversation, projectPath, latestUserText, relist } = inputs;
  const context = useGitContext();
  const preferences = useOptionalUserPreferences()?.preferences;
  const source = useChangeSource({
    projectPath,
    remoteConversationId: remoteHostConversationId(conversation),
    conversationId: conversation?.id ?? null,
  });
  const { ask, dialog } = useOwnFilesQuestion();
  const isRunning = useRef(false);
  const [activeAction, setActiveAction] = useState<GitOperation | null>(null);
  const [unknownView] = useState(defaultGitActionView);
  const actionView = context.actionView ?? unknownView;

  /** Null when nothing was done: another action is running, or the user has thought better of it. */
  async function runGitAction(
    operation: GitOperation,
    { prHeadSha, commitMessage, sendsOwnCommits, leavesTakenBack }: ActionWish = {},
  ): Promise<GitActionOutcome | null> {
    if (isRunning.current || !source) return null;
    const prNumber = actionView.scopedPrInfo?.number;
    if (operation === 'merge-pr' && !prNumber) {
      return { ok: false, message: 'No open PR found for the current branch.' };
    }
    if (leavesTakenBack && inputs.isAgentBusy?.()) {
      const message = 'The agent is still working here. Wait until it has finished.';
      return { ok: false, message, wayOn: { ...LEAVE, operation } };
    }
    isRunning.current = true;
    setActiveAction(operation);
    const run = (ownFiles?: OwnFilesAnswer, step = operation) => {
      const running = source.runAction({
        operation: step,
        ...(operation === 'merge-pr' && { prNumber, prHeadSha }),
        ...(commitMessage && { commitMessage }),
        ...(ownFiles && { ownFiles }),
        ...(sendsOwnCommits && { sendsOwnCommits }),
        conversationTitle: conversation?.title ?? null,
        expectedBranch: actionView.git?.branch || undefined,
        latestUserText: latestUserText()?.trim().slice(0, LONGEST_USER_TEXT) || undefined,
        defaultModelSelection:
          conversation?.model_selection ?? preferences?.default_model_selection,
      });
      const isCommit = operation.startsWith('commit');
      const patience = isCommit ? AFTER_WORDING_MS : undefined;
      return whileHostIsAsked(conversation, running, patience);
    };
    try {
      const left = leavesTakenBack && (await run(undefined, 'leave-taken-back'));
      if (left && !left.success && left.code === 'TAKEN_BACK_CONFLICTS') {
        inputs.onAskAgent?.(left.error ?? '');
        return { ok: false, message: CONFLICTS_WITH_CHAT };
      }
      let answer = left && !left.success ? left : await run();
      while (!answer.success && answer.ownFiles) {
        const said = await ask({ ...answer, ownFiles: answer.ownFiles });
        if (!said) return null;
        answer = await run(said);
      }
      if (!answer.success) {
        // Nobody tells what has changed there meanwhile, which may be why it failed.
        if (source.isRemote) {
          void context.refreshGitContext();
          void relist?.();
        }
        const message = rewordGitError(answer.error ?? '', FAILED);
        const wayOn = WAYS_ON.get(answer.code);
        return { ok: false, message, ...(wayOn && { wayOn: { ...wayOn, operation } }) };
      }
      // Also brings the chat's record as it is now.
      void context.refreshGitContext();
      await relist?.();
      const message = answer.message || 'Git action completed.';
      const { hasMoreToDo, pr } = answer;
      return {
        ok: true,
        message,
        ...(hasMoreToDo && { hasMoreToDo }),
        ...(pr && { pullRequest: pr }),
      };
    } catch (error) {
      return { ok: false, message: rewordGitError(messageOf(error), FAILED) };
    } finally {
      isRunning.current = false;
      setActiveAction(null);
    }
  }

  return { actionView, activeAction, runGitAction, dialog };
}
