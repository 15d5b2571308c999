import { ChatApiError } from '../../services/cloud/errors/chat-api-error';
import { failureText } from '../../services/cloud/errors/failure-text';

/** With what the service suggests to do about it. */
export function inviteErrorText(error: unknown, fallback: string): string {
  const text = failureText(error, fallback);
  const suggestion = error instanceof ChatApiError ? error.suggestedAction : null;
  return suggestion ? `${text} ${suggestion}` : text;
}
