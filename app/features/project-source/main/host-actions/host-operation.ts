import {
  HostActionErrorCode,
  type HostActionRequest,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { messageOf } from '../../../../../base/common/message-of';
import { hasText, nonEmptyText } from '../../../../../base/common/non-empty-text';
import type { GuestView } from '../publishing/guest-view';
import { normaliseRelativeGitPath } from '../workspace/diffs/relative-git-path';

/** What the caller sent along; nothing in it is certain. */
export type HostPayload = Readonly<Record<string, unknown>>;

export interface HostOperationCall {
  /** The conversation's checkout on this computer. */
  root: string;
  payload: HostPayload;
  request: HostActionRequest;
  /** Set when somebody else asks than this computer's user. */
  guest?: GuestView;
}

export type HostOperation = (call: HostOperationCall) => Promise<object>;

const LONGEST_DETAILS = 2048;

/** A failure whose code reaches the caller; any other is an internal one to them. */
export class HostOperationError extends Error {
  override readonly name = 'HostOperationError';
  readonly safeDetails: string;

  constructor(
    readonly code: HostActionErrorCode,
    message: string,
    safeDetails = '',
  ) {
    super(message);
    this.safeDetails = safeDetails.length <= LONGEST_DETAILS ? safeDetails : '';
  }
}

export const invalidArgument = (message: string) =>
  new HostOperationError(HostActionErrorCode.INVALID_ARGUMENT, message);
export const hiddenFile = () =>
  new HostOperationError(HostActionErrorCode.FORBIDDEN, 'Only the host can see this file.');
export const staleState = (message: string) =>
  new HostOperationError(HostActionErrorCode.STALE_STATE, message);

/** Empty for everything that is no text. */
export const textOf = (payload: HostPayload, key: string): string =>
  nonEmptyText(payload[key]) ?? '';

/** Without the white space around it. */
export const trimmedText = (payload: HostPayload, key: string): string =>
  textOf(payload, key).trim();

export function requiredText(payload: HostPayload, key: string): string {
  const text = textOf(payload, key);
  if (!text) throw invalidArgument(`${key} is required.`);
  return text;
}

export function filePathOf(payload: HostPayload, key = 'filePath'): string {
  const path = payload[key];
  if (typeof path !== 'string') throw invalidArgument('File path is required.');
  try {
    return normaliseRelativeGitPath(path);
  } catch (error) {
    const reason = messageOf(error);
    throw invalidArgument(hasText(reason) ? reason : 'File path must be project-relative.');
  }
}

/** One of the known values; the first stands for nothing at all. */
export function choiceOf<Known extends string>(
  value: unknown,
  known: readonly [Known, ...Known[]],
  refusal: string,
): Known {
  if (value === undefined || value === null || value === '') return known[0];
  const found = known.find((candidate) => candidate === value);
  if (!found) throw invalidArgument(refusal);
  return found;
}
