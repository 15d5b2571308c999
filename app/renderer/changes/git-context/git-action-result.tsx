/*
 * Shows the outcome of a git action as a banner, and dismisses it without the user's help when the
 * checkout's commit state changes while a next step is on offer.
 */
import { useEffect, useEffectEvent, useRef } from 'react';
import type { GitOperation } from '../../../features/project-source/contract/git-actions';
import { ErrorBanner } from '../../kit';
import { useGitContext } from './git-context-provider';
import type { GitActionConsent, GitActionOutcome } from './use-git-actions';

interface GitActionResultProps {
  outcome: GitActionOutcome;
  /** Called when the user agrees to continue an action that needs their consent. */
  onContinue(operation: GitOperation, consent: GitActionConsent): void;
  onDismiss(): void;
}

export function GitActionResult({ outcome, onContinue, onDismiss }: GitActionResultProps) {
  const { ok, nextStep, hasMoreToDo, message } = outcome;
  const { publishState, hasCommitsToPush } = useGitContext().actionView ?? {};
  // A commit changes the first part and a push can flip the second, for example from "abc true" to
  // "abc false". Without a publish state there is nothing to compare.
  const commitState = publishState && `${publishState.localHeadSha} ${hasCommitsToPush}`;
  const previousCommitState = useRef(commitState);
  // After a new commit or a push, the suggested next step may no longer be correct.
  const dismissOutdated = useEffectEvent(() => {
    if (nextStep) onDismiss();
  });
  useEffect(() => {
    if (!commitState || commitState === previousCommitState.current) return;
    // The first known state is only remembered, since it may merely have finished loading and
    // doesn't prove a change.
    if (previousCommitState.current) dismissOutdated();
    previousCommitState.current = commitState;
  }, [commitState]);
  const needsUser = hasMoreToDo || nextStep;
  const resultTone = ok ? 'success' : 'error';
  // Open work outranks success: an outcome that is ok but has more to do gets the warning tone.
  const tone = needsUser ? 'warning' : resultTone;
  const { label = '', operation, ...consent } = nextStep ?? {};
  const action = operation && { label, onClick: () => onContinue(operation, consent) };
  return <ErrorBanner {...{ tone, action, onDismiss }} title={message} />;
}
