import type { GitOperation } from '../../../features/project-source/contract/git-actions';
import { ErrorBanner } from '../../kit';
import type { GitActionConsent, GitActionOutcome } from './use-git-actions';

interface GitActionResultProps {
  outcome: GitActionOutcome;
  /** Called when the user agrees to continue an action that needs their consent. */
  onGoOn(operation: GitOperation, consent: GitActionConsent): void;
  onDismiss(): void;
}

/** Shows how a git action has ended. */
export function GitActionResult({ outcome, onGoOn, onDismiss }: GitActionResultProps) {
  const { ok, wayOn, hasMoreToDo, message } = outcome;
  const needsUser = hasMoreToDo || wayOn;
  const resultTone = ok ? 'success' : 'error';
  const tone = needsUser ? 'warning' : resultTone;
  const { label = '', operation, ...consent } = wayOn ?? {};
  const action = operation && { label, onClick: () => onGoOn(operation, consent) };
  return <ErrorBanner {...{ tone, action, onDismiss }} title={message} />;
}
