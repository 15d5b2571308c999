import { useEffect, useEffectEvent, useRef } from 'react';
import type { GitOperation } from '../../../features/project-source/contract/git-actions';
import { ErrorBanner } from '../../kit';
import { useGitContext } from './git-context-provider';
import type { GitActionConsent, GitActionOutcome } from './use-git-actions';

interface GitActionResultProps {
  outcome: GitActionOutcome;
  /** Called when the user agrees to continue an action that needs their consent. */
  onGoOn(operation: GitOperation, consent: GitActionConsent): void;
  onDismiss(): void;
}

/**
 * Shows the result of a git action. If the result asks how to handle certain commits, it is dismissed once the branch's
 * commits have changed or were pushed.
 */
export function GitActionResult({ outcome, onGoOn, onDismiss }: GitActionResultProps) {
  const { ok, wayOn, hasMoreToDo, message } = outcome;
  const { publishState, hasCommitsToPush } = useGitContext().actionView ?? {};
  const commits = publishState && `${publishState.localHeadSha} ${hasCommitsToPush}`;
  const knownCommits = useRef(commits);
  const dismissOutdated = useEffectEvent(() => {
    if (wayOn) onDismiss();
  });
  useEffect(() => {
    if (!commits || commits === knownCommits.current) return;
    if (knownCommits.current) dismissOutdated();
    knownCommits.current = commits;
  }, [commits]);
  const needsUser = hasMoreToDo || wayOn;
  const resultTone = ok ? 'success' : 'error';
  const tone = needsUser ? 'warning' : resultTone;
  const { label = '', operation, ...consent } = wayOn ?? {};
  const action = operation && { label, onClick: () => onGoOn(operation, consent) };
  return <ErrorBanner {...{ tone, action, onDismiss }} title={message} />;
}
