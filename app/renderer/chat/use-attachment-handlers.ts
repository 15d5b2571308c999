import { useCallback } from 'react';
import type { useAttachments } from '../attachments/use-attachments';
import type { FilesSelectedOptions } from '../composer/chat-input-props';
import { useLatest } from '../kit/use-latest';

type Attachments = ReturnType<typeof useAttachments>;

interface AttachmentHandlerInputs {
  /** Of the agent runtime; without one, no files are taken. */
  sessionId: string | null;
  conversationId: string | null;
  ensureConversation(): Promise<string>;
  attachments: Pick<Attachments, 'stage' | 'startUpload' | 'failStagedUpload' | 'retry'>;
}

const reasonOf = (error: unknown) =>
  (error as Error).message.trim() || 'Failed to prepare attachment upload';

/** What happens to files that the user adds to a prompt. */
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
      // The first prompt makes the conversation, and uploads them.
      if (!conversationId) return true;
      const upload = async () => {
        try {
          const id = await ensureConversation();
          for (const localId of staged) attachments.startUpload(id, localId, isDeferred);
        } catch (error) {
          for (const localId of staged) attachments.failStagedUpload(localId, reasonOf(error));
        }
      };
      if (isDeferred) void upload();
      else await upload();
      return true;
    },
    [latest],
  );

  const handleRetryAttachment = useCallback(
    async (localId: string) => {
      const { attachments, ensureConversation } = latest();
      try {
        attachments.retry(await ensureConversation(), localId);
      } catch (error) {
        attachments.failStagedUpload(localId, reasonOf(error));
      }
    },
    [latest],
  );
  return { handleFilesSelected, handleRetryAttachment };
}
