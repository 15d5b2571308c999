import { ChatApiError, readChatApiError } from './chat-api-error';
import { classifySubmissionError } from './submission-failure';

/** Throws the error for a command that the service has received and refused. */
export async function throwSendFailure(response: Response): Promise<never> {
  const refusal = await readChatApiError(response, 'Failed to send message');
  const { message, code, retryable, classification } = classifySubmissionError(refusal, true);
  throw new ChatApiError(message, {
    status: response.status,
    errorCode: code,
    retryable,
    classification,
  });
}
