import { ChatApiError } from '../../services/cloud/errors/chat-api-error';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';

/** Returns the error's message and, if there is one, the service's suggestion for what to do. */
export function inviteErrorText(error: unknown, fallback: string): string {
  const text = getFailureMessage(error, fallback);
  const suggestion = error instanceof ChatApiError ? error.suggestedAction : null;
  return suggestion ? `${text} ${suggestion}` : text;
}
