import type {
  HostActionErrorCode,
  HostActionRequest,
  HostActionResponse,
} from '../proto/generated/vostrel/host_action';

export interface HostActionErrorOptions {
  retryable?: boolean;
  /** Further details that may be shown to the user. */
  safeDetails?: string;
}

/** Returns the error response for an action on the host's computer that wasn't carried out. */
export const hostActionErrorResponse = (
  { actionId, expectedRuntime }: Pick<HostActionRequest, 'actionId' | 'expectedRuntime'>,
  code: HostActionErrorCode,
  message: string,
  { retryable = false, safeDetails = '' }: HostActionErrorOptions = {},
): HostActionResponse => ({
  actionId,
  expectedRuntime,
  completedAt: new Date(),
  outcome: { $case: 'error', error: { code, message, retryable, retryAfterMs: 0, safeDetails } },
});
