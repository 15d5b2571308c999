import type { ToolRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import { askUser, type PermissionPrompts } from '../backend/permission-prompts';
import { buildDrivePermissionPrompt, parseGoogleDriveToolCall } from './approval-prompt';
import type { ApprovedAccount, GoogleDriveService } from './google-drive-service';

export interface DriveApprovalOptions {
  service: Pick<GoogleDriveService, 'approvalContext'>;
  broker: PermissionPrompts['broker'];
  requestId: string;
  conversationId?: string;
  signal: AbortSignal;
}

/**
 * Asks the user to allow a Google Drive call. The question shows the names of the files and folders that the call uses.
 * Returns the accounts that the call may use, or null if the user has denied the call. If the call would fail anyway,
 * throws an error without asking.
 */
export async function requestGoogleDriveToolApproval(
  request: ToolRequest,
  { service, broker, requestId, conversationId, signal }: DriveApprovalOptions,
): Promise<ApprovedAccount | null> {
  const call = parseGoogleDriveToolCall(request);
  if (!call || signal.aborted) return null;
  const lookUp = (fileId: string) =>
    service.approvalContext(call.googleAccountId, fileId, { signal });
  const nameOf = async (folderId: string) => {
    const { fileName, fileId } = await lookUp(folderId);
    return fileName || fileId || folderId;
  };
  const context = await lookUp(call.fileId);
  const [addedFolderNames, removedFolderNames] = await Promise.all([
    Promise.all(call.addedFolders.map(nameOf)),
    Promise.all(call.removedFolders.map(nameOf)),
  ]);
  const prompt = buildDrivePermissionPrompt(call, {
    requestId,
    conversationId,
    context,
    addedFolderNames,
    removedFolderNames,
  });
  const isAllowed = await askUser(broker, prompt, signal);
  if (!isAllowed || signal.aborted) return null;
  const { vostrelAccountId, googleAccountId } = context;
  return { vostrelAccountId, googleAccountId };
}
