import { useCallback } from 'react';
import type { useAttachments } from '../attachments/use-attachments';
import type { FilesSelectedOptions } from '../composer/chat-input-props';
import { useLatest } from '../kit/use-latest';

type Attachments = ReturnType<typeof useAttachments>;

interface AttachmentHandlerInputs {
  /** The ID of the agent runtime's session. Without it, files can't be attached. */
  sessionId: string | null;
  conversationId: string | null;
  ensureConversation(): Promise<string>;
  attachments: Pick<Attachments, 'stage' | 'startUpload' | 'failStagedUpload' | 'retry'>;
}

const getErrorMessage = (error: unknown) =>
  (error as Error).message.trim() || 'Failed to prepare attachment upload';

/**
 * Uploads a file that is in the composer, but not in the cloud, because its upload failed or was interrupted. If the
 * chat's conversation can't be created, the file gets an error.
 */
export async function retryUpload(
  {
    attachments,
    ensureConversation,
  }: Pick<AttachmentHandlerInputs, 'attachments' | 'ensureConversation'>,
  localId: string,
): Promise<void> {
  try {
    attachments.retry(await ensureConversation(), localId);
  } catch (error) {
    attachments.failStagedUpload(localId, getErrorMessage(error));
  }
}

/** Returns the functions that add files to a prompt, and that retry failed uploads. */
export function useAttachmentHandlers(inputs: AttachmentHandlerInputs) {
  const latest = useLatest(inputs);

  const handleFilesSelected = useCallback(
    async (files: File[], options: FilesSelectedOptions = {}): Promise<boolean> => {
      const { sessionId, conversationId, attachments, ensureConversation } = latest();
      if (!sessionId) return false;
      const isDeferred = !conversationId || options.deferUpload === true;
      const staged = files.map((file) =>
        attachments.stage(
          file,
          isDeferred,
          file === options.pastedTextFile ? 'pasted-text' : undefined,
        ),
      );
      if (!conversationId) return true;
      const upload = async () => {
        try {
          const id = await ensureConversation();
          for (const localId of staged) attachments.startUpload(id, localId, isDeferred);
        } catch (error) {
          for (const localId of staged)
            attachments.failStagedUpload(localId, getErrorMessage(error));
        }
      };
      if (isDeferred) void upload();
      else await upload();
      return true;
    },
    [latest],
  );

  const handleRetryAttachment = useCallback(
    (localId: string) => retryUpload(latest(), localId),
    [latest],
  );
  return { handleFilesSelected, handleRetryAttachment };
}
