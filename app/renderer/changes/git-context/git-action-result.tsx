import { ErrorBanner } from '../../kit';
import type { GitActionOutcome } from './use-git-actions';

interface GitActionResultProps {
  outcome: GitActionOutcome;
  onDismiss(): void;
}

/** Says how an action in the checkout has ended. */
export function GitActionResult({ outcome, onDismiss }: GitActionResultProps) {
  const { ok, hasMoreToDo, message } = outcome;
  const tone = hasMoreToDo ? 'warning' : ok ? 'success' : 'error';
  return <ErrorBanner tone={tone} title={message} onDismiss={onDismiss} />;
}
