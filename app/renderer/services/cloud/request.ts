import { ApiResponseError } from '../session/api-error';
import { type ApiRequestOptions, apiFetch } from '../session/api-fetch';
import { readChatApiError, readErrorMessage, throwBackendError } from './errors/chat-api-error';

/** Creates and throws the `ApiResponseError` for a request that the service has refused. */
type ThrowError = (response: Response) => Promise<never>;

/** Throws an error with the service's message, error code and suggested action. */
export const errorWithDetails =
  (fallback: string): ThrowError =>
  async (response) => {
    throw await readChatApiError(response, fallback);
  };

/** Throws an error with the service's message, but without its code. */
export const errorWithMessage =
  (fallback: string): ThrowError =>
  async (response) => {
    throw new ApiResponseError(await readErrorMessage(response, fallback), response.status);
  };

/** Throws an error with the service's message, and with its code if there is one. */
export const errorWithCode =
  (fallback: string): ThrowError =>
  (response) =>
    throwBackendError(response, fallback);

/** Throws an error with the given text, followed by the text of the HTTP status. */
export const errorWithStatus =
  (message: string): ThrowError =>
  async ({ status, statusText }) => {
    // Adds the status text only if there is one, because many servers send only the status code.
    throw new ApiResponseError(statusText ? `${message}: ${statusText}` : message, status);
  };

export const errorWithFixedMessage =
  (message: string): ThrowError =>
  async ({ status }) => {
    throw new ApiResponseError(message, status);
  };

/**
 * Builds a path of the service's API from a template. Encodes the values, so that each of them is one segment of the
 * path.
 */
export const apiPath = (texts: TemplateStringsArray, ...values: string[]): string =>
  String.raw({ raw: texts }, ...values.map(encodeURIComponent));

type QueryValue = string | number | boolean | null | undefined;

/** Adds query parameters to a path. Leaves out those that are null or undefined, but not empty texts. */
export function addQueryParameters(
  path: string,
  values: [name: string, value: QueryValue][],
): string {
  const definedValues = values.filter(([, value]) => value !== undefined && value !== null);
  const query = new URLSearchParams(definedValues.map(([name, value]) => [name, String(value)]));
  return definedValues.length > 0 ? `${path}?${query}` : path;
}

export async function send(
  path: string,
  options: ApiRequestOptions,
  throwError: ThrowError,
): Promise<Response> {
  const response = await apiFetch(path, options);
  return response.ok ? response : throwError(response);
}

export async function read<Answer>(
  path: string,
  throwError: ThrowError,
  options: ApiRequestOptions = {},
): Promise<Answer> {
  return (await send(path, options, throwError)).json();
}
