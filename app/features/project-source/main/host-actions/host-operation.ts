import {
  HostActionErrorCode,
  type HostActionRequest,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { getTextOrNull, hasText } from '../../../../../base/common/non-empty-text';
import type { CollaboratorAccess } from '../publishing/collaborator-access';
import { normaliseRelativeGitPath } from '../workspace/diffs/relative-git-path';

/** The data that the caller has sent. None of it has been checked. */
export type HostPayload = Readonly<Record<string, unknown>>;

export interface HostOperationCall {
  /** The conversation's checkout on this computer. */
  root: string;
  payload: HostPayload;
  request: HostActionRequest;
  /** Set if a collaborator requests the operation, and not this computer's user. */
  guest?: CollaboratorAccess;
}

export type HostOperation = (call: HostOperationCall) => Promise<object>;

const MAX_DETAILS_LENGTH = 2048;

/** An error whose code is sent to the caller. All other errors are sent as internal ones. */
export class HostOperationError extends Error {
  override readonly name = 'HostOperationError';
  readonly safeDetails: string;

  constructor(
    readonly code: HostActionErrorCode,
    message: string,
    safeDetails = '',
  ) {
    super(message);
    this.safeDetails = safeDetails.length <= MAX_DETAILS_LENGTH ? safeDetails : '';
  }
}

export const invalidArgument = (message: string) =>
  new HostOperationError(HostActionErrorCode.INVALID_ARGUMENT, message);
export const createHiddenFileAccessError = () =>
  new HostOperationError(HostActionErrorCode.FORBIDDEN, 'Only the host can see this file.');
export const staleState = (message: string) =>
  new HostOperationError(HostActionErrorCode.STALE_STATE, message);

/** Returns the value if it is a string, and an empty string otherwise. */
export const getTextOrEmpty = (payload: HostPayload, key: string): string =>
  getTextOrNull(payload[key]) ?? '';

export const getTrimmedText = (payload: HostPayload, key: string): string =>
  getTextOrEmpty(payload, key).trim();

export function getRequiredText(payload: HostPayload, key: string): string {
  const text = getTextOrEmpty(payload, key);
  if (!text) throw invalidArgument(`${key} is required.`);
  return text;
}

export function getFilePath(payload: HostPayload, key = 'filePath'): string {
  const path = payload[key];
  if (typeof path !== 'string') throw invalidArgument('File path is required.');
  try {
    return normaliseRelativeGitPath(path);
  } catch (error) {
    const reason = getErrorMessage(error);
    throw invalidArgument(hasText(reason) ? reason : 'File path must be project-relative.');
  }
}

/**
 * Returns the value if it is an allowed one. If there is no value, returns the first allowed one. Throws for any other
 * value.
 */
export function parseChoice<Known extends string>(
  value: unknown,
  allowedValues: readonly [Known, ...Known[]],
  errorMessage: string,
): Known {
  if (value === undefined || value === null || value === '') return allowedValues[0];
  const choice = allowedValues.find((candidate) => candidate === value);
  if (!choice) throw invalidArgument(errorMessage);
  return choice;
}
