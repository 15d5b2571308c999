import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { IpcResult } from '../../shared/ipc-result';
import { toast } from '../kit';
import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';
import { getFailureMessage } from '../services/cloud/errors/failure-text';
import { joinPath } from '../services/links/project-path';
import { usePlatform } from '../services/platform/platform-provider';
import type { PlatformService } from '../services/platform/platform-service';
import type { AttachmentResolution, AttachmentSource } from './composer-attachment';
import { ConversationAttachments } from './conversation-attachments';
import { downloadAndVerifyAttachment } from './download-verified-attachment';
import { loadQueuedAttachments } from './load-queued-attachments';
import { resolveAttachment } from './resolve-attachment';

/** Identifies the stored content of a file that an agent has created. */
export interface ArtifactReference {
  attachmentId?: string;
  conversationId?: string;
  mimeType?: string;
  size?: number;
  contentHash?: string;
}

const NOT_OPENED = 'Could not open attachment';

function expectSuccess(response: IpcResult, fallback: string): void {
  if (!response.success) throw new Error(response.error || fallback);
}

/** Logs and rethrows an error, so that the caller can show it to the user. */
async function withErrorLog(what: string, opening: Promise<void>): Promise<void> {
  try {
    await opening;
  } catch (error) {
    console.warn(what, error);
    throw error;
  }
}

/** Opens a file that an agent has created: the uploaded copy if there is one, or else the file in the project. */
async function openArtifact(
  platform: PlatformService,
  path: string,
  artifact: ArtifactReference,
  projectPath: string | undefined,
): Promise<void> {
  const { attachmentId, conversationId, size, contentHash } = artifact;
  if (attachmentId && conversationId) {
    const record = { attachment_id: attachmentId, size, content_hash: contentHash };
    const bytes = await downloadAndVerifyAttachment(conversationId, record);
    const name = path.split(/[\\/]/).at(-1) || path;
    expectSuccess(await platform.openBytesDefault(bytes, name), NOT_OPENED);
    return;
  }
  if (!projectPath) throw new Error('Open the source project to open this file.');
  expectSuccess(
    await platform.openFileDefault(joinPath(projectPath, path)),
    'Could not open artifact',
  );
}

/**
 * Returns the functions that load and open the files of a conversation. `openAttachment` shows errors to the user.
 * Functions whose names end in "With" don't, because their caller handles the errors.
 */
function attachmentActions(attachments: ConversationAttachments, platform: PlatformService) {
  const openAttachmentWith = (attachment: AttachmentRecord) => {
    const open = async () => {
      const bytes = await attachments.load(attachment);
      expectSuccess(await platform.openBytesDefault(bytes, attachment.filename), NOT_OPENED);
    };
    return withErrorLog('[attachments] Failed to open attachment:', open());
  };
  return {
    rememberSubmittedAttachments: attachments.remember,
    loadAttachmentContent: attachments.load,
    loadQueuedAttachments,
    openAttachmentWith,
    openAttachment: (attachment: AttachmentRecord) =>
      void openAttachmentWith(attachment).catch((error) =>
        toast.error(getFailureMessage(error, NOT_OPENED)),
      ),
    openArtifactWith: (path: string, artifact: ArtifactReference = {}, projectPath?: string) =>
      withErrorLog(
        '[artifacts] Failed to open artifact:',
        openArtifact(platform, path, artifact, projectPath),
      ),
  };
}

export interface ConversationAttachmentsInputs {
  conversationId: string | null;
  /**
   * All references to files in the visible messages, joined to one string. When this string changes, the list of files
   * is loaded again.
   */
  namedFiles: string;
  /** Returns whether a file with this name is part of a prompt that is being sent. */
  isLeaving(filename: string): boolean;
  /** Shows a file in the side panel. Returns false for a file that has to be opened in another program. */
  openBeside(conversationId: string, attachment: AttachmentRecord): boolean;
}

/**
 * Returns functions that find, read and open the files of a chat's messages. `resolveAttachment` is a new function
 * whenever the known files change.
 */
export function useConversationAttachments({
  conversationId,
  namedFiles,
  isLeaving,
  openBeside,
}: ConversationAttachmentsInputs): AttachmentSource & ReturnType<typeof attachmentActions> {
  const platform = usePlatform();
  const attachments = useMemo(() => new ConversationAttachments(conversationId), [conversationId]);
  const listing = useSyncExternalStore(attachments.subscribe, attachments.getSnapshot);
  // The list of files is only needed if a message refers to a file.
  useEffect(() => (namedFiles ? attachments.read() : undefined), [attachments, namedFiles]);
  const actions = useMemo(() => attachmentActions(attachments, platform), [attachments, platform]);
  return useMemo(
    () => ({
      ...actions,
      openAttachment(attachment: AttachmentRecord) {
        const isBeside = conversationId !== null && openBeside(conversationId, attachment);
        if (!isBeside) actions.openAttachment(attachment);
      },
      resolveAttachment: (reference: string): AttachmentResolution =>
        // While a prompt is being sent, its files aren't in the list of attachments yet, so they are shown as loading.
        isLeaving(reference)
          ? { status: 'loading', displayName: reference }
          : resolveAttachment(listing, reference),
    }),
    [actions, listing, conversationId, isLeaving, openBeside],
  );
}
