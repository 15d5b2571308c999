import type { ToolRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import { askUser, type Permissions } from '../backend/permissions';
import { buildDrivePrompt, readDriveToolCall } from './approval-prompt';
import type { ApprovedAccount, GoogleDriveService } from './google-drive-service';

export interface DriveApprovalOptions {
  service: Pick<GoogleDriveService, 'approvalContext'>;
  broker: Permissions['broker'];
  requestId: string;
  conversationId?: string;
  signal: AbortSignal;
}

/**
 * Asks the user about one call, with the names that Drive has for what it touches. Answers in whose
 * Drive it is allowed, or null; fails before any question when the call could not be carried out.
 */
export async function requestGoogleDriveToolApproval(
  request: ToolRequest,
  { service, broker, requestId, conversationId, signal }: DriveApprovalOptions,
): Promise<ApprovedAccount | null> {
  const call = readDriveToolCall(request);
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
  const prompt = buildDrivePrompt(call, {
    requestId,
    conversationId,
    context,
    addedFolderNames,
    removedFolderNames,
  });
  if (!(await askUser(broker, prompt, signal)) || signal.aborted) return null;
  const { vostrelAccountId, googleAccountId } = context;
  return { vostrelAccountId, googleAccountId };
}
