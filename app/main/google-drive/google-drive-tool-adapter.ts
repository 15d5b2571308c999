/*
 * Answers an agent's Google Drive request once the user has agreed to it. The approval callback
 * runs first and names the accounts the user allowed, and these travel with the call so that the
 * service can compare them with the accounts in use by then. The service's reply becomes the
 * outcome of the tool result, including a reply that reports an error. A rejection from the
 * approval callback is not caught here and reaches the caller.
 */
import type {
  ToolRequest,
  ToolResult,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import { createFailureForDeniedGoogleDriveAccess } from 'vostrel-sidecar-runtime/proto/tool-failures';
import type { ToolContext } from 'vostrel-sidecar-runtime/services/desktop-tool-bridge';
import {
  ACCOUNT_CHANGED,
  type ApprovedAccount,
  type DriveCall,
  type GoogleDriveService,
} from './google-drive-service';

export type DriveApproval = (
  request: ToolRequest,
  context: ToolContext,
) => Promise<ApprovedAccount | null>;

type DriveOutcome = NonNullable<ToolResult['outcome']>;

/** Carries out a Google Drive call. Returns null for calls of other tools. */
async function carryOut(
  service: GoogleDriveService,
  params: NonNullable<ToolRequest['params']>,
  call: DriveCall,
): Promise<DriveOutcome | null> {
  const { $case } = params;
  switch ($case) {
    case 'googleDriveList':
      return { $case, [$case]: await service.list(params[$case], call) };
    case 'googleDriveSearch':
      return { $case, [$case]: await service.search(params[$case], call) };
    case 'googleDriveRead':
      return { $case, [$case]: await service.read(params[$case], call) };
    case 'googleDriveCreate':
      return { $case, [$case]: await service.create(params[$case], call) };
    case 'googleDriveUpdate':
      return { $case, [$case]: await service.update(params[$case], call) };
    case 'googleDriveMove':
      return { $case, [$case]: await service.move(params[$case], call) };
    case 'googleDriveDelete':
      return { $case, [$case]: await service.delete(params[$case], call) };
    // Reached when the name starts with googleDrive but has no branch above, which is after the
    // user has been asked.
    default:
      return null;
  }
}

/** Carries out the agents' Google Drive calls after the user has allowed them. */
export class GoogleDriveToolAdapter {
  constructor(
    private readonly service: GoogleDriveService,
    private readonly approve: DriveApproval,
  ) {}

  execute = async (request: ToolRequest, context: ToolContext): Promise<ToolResult | null> => {
    const { toolCallId, params } = request;
    if (!params?.$case.startsWith('googleDrive')) return null;
    const { signal } = context;
    const approved = await this.approve(request, context);
    // The prompt can stay open for long, so the signal is checked again even when the user agreed.
    if (!approved || signal.aborted) return createFailureForDeniedGoogleDriveAccess(toolCallId);
    const outcome = await carryOut(this.service, params, { signal, approved });
    if (!outcome) return null;
    // carryOut builds each outcome with $case first and the payload second, so index 1 is the
    // payload. Changing that key order would break this lookup.
    const result = Object.values(outcome)[1] as { error?: { code: string } };
    return result.error?.code === ACCOUNT_CHANGED
      ? createFailureForDeniedGoogleDriveAccess(toolCallId)
      : { toolCallId, outcome };
  };
}
