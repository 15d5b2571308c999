import type { GitOperation } from '../../../features/project-source/contract/git-actions';
import { ErrorBanner } from '../../kit';
import type { GitActionOutcome } from './use-git-actions';

interface GitActionResultProps {
  outcome: GitActionOutcome;
  /** The user agrees that his own commits go along. */
  onSendCommits(operation: GitOperation): void;
  onDismiss(): void;
}

/** Says how an action in the checkout has ended. */
export function GitActionResult({ outcome, onSendCommits, onDismiss }: GitActionResultProps) {
  const { ok, askedFor, hasMoreToDo, message } = outcome;
  const tone = hasMoreToDo || askedFor ? 'warning' : ok ? 'success' : 'error';
  const action = askedFor && { label: 'Send them, too', onClick: () => onSendCommits(askedFor) };
  return <ErrorBanner {...{ tone, action, onDismiss }} title={message} />;
}
