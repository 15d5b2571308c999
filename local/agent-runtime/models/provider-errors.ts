import { APICallError, RetryError } from 'ai';
import type { TurnError } from '../../runtime-link';

/** The transcript shows what follows as an error card and reads the kind of failure from its words. */
const CARD_MARKER = 'Sorry, I encountered an error:';

function textOf(error: APICallError): string {
  return `${error.message} ${error.responseBody ?? ''}`.toLowerCase();
}

/** What the user is told when a provider fails. The provider's own words can quote the request. */
export function turnErrorOf(failure: unknown, provider: string, model: string): TurnError {
  const error = RetryError.isInstance(failure) ? failure.lastError : failure;
  const card = (code: string, text: string, retryable: boolean): TurnError => ({
    code,
    message: `${CARD_MARKER} ${text}`,
    retryable,
    ...(retryable ? { suggested_action: 'retry' } : {}),
  });
  if (!APICallError.isInstance(error)) {
    return card('provider_stream_failed', `The answer of ${provider} broke off.`, true);
  }

  const status = error.statusCode;
  const text = textOf(error);
  if (status === undefined) {
    return card('provider_unreachable', `No network connection to ${provider}.`, true);
  }
  if (status === 402 || text.includes('insufficient_quota') || text.includes('credit balance')) {
    return {
      code: 'provider_credit_limit',
      message: `The ${provider} account has reached its spending limit.`,
      retryable: false,
    };
  }
  if (status === 429) {
    return {
      code: 'provider_rate_limited',
      message: `${provider} is limiting requests for this key.`,
      retryable: true,
      suggested_action: 'retry',
    };
  }
  if (status >= 500) {
    return {
      code: 'provider_overloaded',
      message: `${provider} could not take the request.`,
      retryable: true,
      suggested_action: 'retry',
    };
  }
  if (status === 401 || status === 403) {
    return card('provider_credentials_invalid', `Invalid API key for ${provider}.`, false);
  }
  if (status === 413 || /context.{0,20}(length|window)|too long|too many tokens/.test(text)) {
    return card('provider_context_limit', 'This is too long for the context window.', false);
  }
  if (status === 404) {
    return modelUnavailableError(`${provider} does not offer the model “${model}” to this key.`);
  }
  return card('provider_refused', `${provider} refused the request (${status}).`, false);
}

export function missingKeyError(provider: string): TurnError {
  return {
    code: 'provider_credentials_invalid',
    message: `${CARD_MARKER} Missing ${provider} API key.`,
    retryable: false,
  };
}

/** Shown as it stands: the card for failures without a kind of their own would only advise to retry. */
export function modelUnavailableError(reason: string): TurnError {
  return {
    code: 'provider_model_unavailable',
    message: `${reason} Choose another model and send your prompt again.`,
    retryable: false,
  };
}
