import type {
  HostActionErrorCode,
  HostActionRequest,
  HostActionResponse,
} from '../proto/generated/vostrel/host_action';

export interface HostActionErrorFacts {
  retryable?: boolean;
  /** More that the user may read. */
  safeDetails?: string;
}

/** The answer to an operation that was not done. */
export const hostActionErrorResponse = (
  { actionId, expectedRuntime }: Pick<HostActionRequest, 'actionId' | 'expectedRuntime'>,
  code: HostActionErrorCode,
  message: string,
  { retryable = false, safeDetails = '' }: HostActionErrorFacts = {},
): HostActionResponse => ({
  actionId,
  expectedRuntime,
  completedAt: new Date(),
  outcome: { $case: 'error', error: { code, message, retryable, retryAfterMs: 0, safeDetails } },
});
