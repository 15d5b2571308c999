import { jsonRequest } from '../../session/api-fetch';
import { apiPath, read, withDetails, withMessage, withStatus } from '../request';
import { getAttachmentContent } from './attachment-content';
import type { AttachmentRecord } from './attachment-records';
import { deleteAttachment } from './delete-attachment';
import { uploadAttachment } from './upload-attachment';
import { previewWordDocument } from './word-preview';

const PREFLIGHT_TIMEOUT_MS = 60_000;

const attachmentsOf = (id: string) => apiPath`/chat/conversations/${id}/attachments`;

export const attachmentRequests = {
  uploadAttachment,
  getAttachmentContent,
  deleteAttachment,
  previewWordDocument,

  listAttachments: (conversationId: string) =>
    read<AttachmentRecord[]>(
      attachmentsOf(conversationId),
      withStatus('Failed to list attachments'),
    ),

  /** Whether the model can take them, asked before the prompt is sent. */
  preflightAttachments: (
    conversationId: string,
    attachmentIds: readonly string[],
    contextPills?: readonly unknown[],
  ) =>
    read<{ allowed: boolean; message?: string; context_validated?: boolean }>(
      `${attachmentsOf(conversationId)}/preflight`,
      withDetails('Could not check selected attachments'),
      {
        ...jsonRequest('POST', {
          attachment_ids: attachmentIds,
          ...(contextPills && { context_pills: contextPills }),
        }),
        timeoutMs: PREFLIGHT_TIMEOUT_MS,
      },
    ),

  /** Speech to text. */
  transcribeAudio(recording: Blob, signal?: AbortSignal): Promise<{ text: string }> {
    const body = new FormData();
    body.append('file', recording, 'audio.webm');
    const refusal = withMessage('Transcription failed');
    return read('/audio/transcribe', refusal, { method: 'POST', body, signal });
  },
};
