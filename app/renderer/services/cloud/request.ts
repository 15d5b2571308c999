import { ApiResponseError } from '../session/api-error';
import { type ApiRequestOptions, apiFetch } from '../session/api-fetch';
import { readChatApiError, readErrorMessage, throwBackendError } from './errors/chat-api-error';

/** Turns the service's refusal into the `ApiResponseError` that a screen shows. */
type Refusal = (response: Response) => Promise<never>;

/** The refusal with its code and hints, for screens that act on them. */
export const withDetails =
  (fallback: string): Refusal =>
  async (response) => {
    throw await readChatApiError(response, fallback);
  };

/** What the service says, and nothing else. */
export const withMessage =
  (fallback: string): Refusal =>
  async (response) => {
    throw new ApiResponseError(await readErrorMessage(response, fallback), response.status);
  };

/** What the service says, with its code where it names one. */
export const withCode =
  (fallback: string): Refusal =>
  (response) =>
    throwBackendError(response, fallback);

/** Our words, with those that the status has. */
export const withStatus =
  (text: string): Refusal =>
  async ({ status, statusText }) => {
    // Many services leave the status without words.
    throw new ApiResponseError(statusText ? `${text}: ${statusText}` : text, status);
  };

/** Always the same sentence. */
export const withSentence =
  (sentence: string): Refusal =>
  async ({ status }) => {
    throw new ApiResponseError(sentence, status);
  };

/** A path of the service's API: each value becomes one part of it, whatever it holds. */
export const apiPath = (texts: TemplateStringsArray, ...values: string[]): string =>
  String.raw({ raw: texts }, ...values.map(encodeURIComponent));

type QueryValue = string | number | boolean | null | undefined;

/** Values that are absent or null are left out; an empty text is sent. */
export function withQuery(path: string, values: [name: string, value: QueryValue][]): string {
  const given = values.filter(([, value]) => value !== undefined && value !== null);
  const query = new URLSearchParams(given.map(([name, value]) => [name, String(value)]));
  return given.length > 0 ? `${path}?${query}` : path;
}

export async function send(
  path: string,
  options: ApiRequestOptions,
  refusal: Refusal,
): Promise<Response> {
  const response = await apiFetch(path, options);
  return response.ok ? response : refusal(response);
}

export async function read<Answer>(
  path: string,
  refusal: Refusal,
  options: ApiRequestOptions = {},
): Promise<Answer> {
  return (await send(path, options, refusal)).json();
}
