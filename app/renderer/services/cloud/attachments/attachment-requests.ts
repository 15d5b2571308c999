/*
 * Gathers the attachment calls into one object that is spread into the cloud client. Uploading,
 * downloading, deleting and Word previews come from their own modules because they take several
 * steps or handle errors specially. The calls defined here are single requests through `read`,
 * each with its own error message.
 */
import { jsonRequest } from '../../session/api-fetch';
import { apiPath, errorWithDetails, errorWithMessage, errorWithStatus, read } from '../request';
import { getAttachmentContent } from './attachment-content';
import type { AttachmentRecord } from './attachment-records';
import { deleteAttachment } from './delete-attachment';
import { uploadAttachment } from './upload-attachment';
import { previewWordDocument } from './word-preview';

const PREFLIGHT_TIMEOUT_MS = 60_000;

const getAttachmentsPath = (id: string) => apiPath`/chat/conversations/${id}/attachments`;

export const attachmentRequests = {
  uploadAttachment,
  getAttachmentContent,
  deleteAttachment,
  previewWordDocument,

  listAttachments: (conversationId: string) =>
    read<AttachmentRecord[]>(
      getAttachmentsPath(conversationId),
      errorWithStatus('Failed to list attachments'),
    ),

  /** Checks whether the model supports the attachments of a prompt, before the prompt is sent. */
  preflightAttachments: (
    conversationId: string,
    attachmentIds: readonly string[],
    contextPills?: readonly unknown[],
  ) =>
    read<{ allowed: boolean; message?: string; context_validated?: boolean }>(
      `${getAttachmentsPath(conversationId)}/preflight`,
      errorWithDetails('Could not check selected attachments'),
      {
        ...jsonRequest('POST', {
          attachment_ids: attachmentIds,
          ...(contextPills && { context_pills: contextPills }),
        }),
        timeoutMs: PREFLIGHT_TIMEOUT_MS,
      },
    ),

  /** Converts speech to text. */
  transcribeAudio(recording: Blob, signal?: AbortSignal): Promise<{ text: string }> {
    // The recording goes out as multipart form data. `jsonRequest` isn't used and no content type
    // is set, because the browser must add the header itself, including the boundary between the
    // parts.
    const body = new FormData();
    // A `Blob` has no name of its own, so one is given here.
    body.append('file', recording, 'audio.webm');
    const refusal = errorWithMessage('Transcription failed');
    return read('/audio/transcribe', refusal, { method: 'POST', body, signal });
  },
};
