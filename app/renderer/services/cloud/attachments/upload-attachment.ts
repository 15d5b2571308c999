/*
 * Uploads a file in four steps: hash it, request a ticket, send the bytes to the ticket's URL, and
 * tell the service that the upload is complete. The attachment ID is created here and links the
 * ticket, the completion and the deletion after a failure. The content hash is sent with both the
 * ticket and the completion. Timings are collected along the way and logged whether or not the
 * upload succeeds.
 */
import { jsonRequest } from '../../session/api-fetch';
import { logStructured } from '../../session/structured-log';
import { apiPath, errorWithMessage, errorWithStatus, read } from '../request';
import type { AttachmentRecord } from './attachment-records';
import { deleteAttachment } from './delete-attachment';
import { sha256Hex } from './sha256';

interface AttachmentUploadTicket {
  attachment_id: string;
  upload_url: string;
  method: string;
  headers: Record<string, string>;
}

/**
 * The durations are optional because a step that fails or is never reached leaves no entry.
 */
interface AttachmentUploadTimings {
  hashMs?: number;
  ticketMs?: number;
  uploadMs?: number;
  completeMs?: number;
}

/** Headers that the upload URL's signature covers, but that must not be sent with the file. */
const SIGNED_ONLY_HEADERS = new Set([
  'x-goog-content-length-range',
  'x-goog-if-generation-match',
  'x-goog-meta-attachment-id',
  'x-goog-meta-conversation-id',
]);

const getUploadsPath = (conversationId: string) =>
  apiPath`/chat/conversations/${conversationId}/attachments/uploads`;

/** Registers a file that is about to be uploaded. Returns the URL for the upload. */
async function requestTicket(
  conversationId: string,
  attachmentId: string,
  file: object,
): Promise<AttachmentUploadTicket> {
  const request = jsonRequest('POST', file);
  const ticket = await read<AttachmentUploadTicket>(
    getUploadsPath(conversationId),
    errorWithMessage('Failed to prepare attachment upload'),
    { ...request, headers: { ...request.headers, 'X-Vostrel-Attachment-Id': attachmentId } },
  );
  // The completion and the clean-up address the attachment by the ID created here, so a ticket for
  // another ID would make them act on the wrong attachment.
  if (ticket.attachment_id !== attachmentId) {
    throw new Error('Backend returned a different attachment id');
  }
  return ticket;
}

/** Uploads the file directly to the presigned URL, without the session's token and cookies. */
async function sendBytes(ticket: AttachmentUploadTicket, file: File): Promise<void> {
  // Header names are case-insensitive, but the set holds lowercase names.
  // `X-Goog-Meta-Conversation-Id` is therefore lowercased before the lookup and left out, while
  // `Content-Type` is kept.
  const headers = Object.entries(ticket.headers).filter(
    ([name]) => !SIGNED_ONLY_HEADERS.has(name.toLowerCase()),
  );
  const response = await fetch(ticket.upload_url, {
    method: ticket.method,
    headers,
    body: file,
    credentials: 'omit',
  });
  if (!response.ok) await errorWithStatus('Failed to upload attachment bytes')(response);
}

/**
 * Reads the whole file into memory to hash it.
 */
const getContentHash = async (file: File) => sha256Hex(new Uint8Array(await file.arrayBuffer()));

export async function uploadAttachment(
  conversationId: string,
  file: File,
): Promise<AttachmentRecord> {
  const startedAt = performance.now();
  const timings: AttachmentUploadTimings = {};
  const mimeType = file.type || 'application/octet-stream';
  // Changes only after the completion succeeds, so an error in any earlier step is logged as
  // `failed`.
  let status = 'failed';
  // The step is already running when it is passed in, so only the wait for it is timed. If it
  // rejects, the error passes through and no duration is stored.
  const measure = async <Result>(name: keyof AttachmentUploadTimings, step: Promise<Result>) => {
    const stepStartedAt = performance.now();
    const result = await step;
    timings[name] = Math.round(performance.now() - stepStartedAt);
    return result;
  };
  try {
    const contentHash = await measure('hashMs', getContentHash(file));
    const attachmentId = `att_${crypto.randomUUID().replaceAll('-', '')}`;
    const ticket = await measure(
      'ticketMs',
      requestTicket(conversationId, attachmentId, {
        filename: file.name,
        size: file.size,
        mime_type: mimeType,
        content_hash: contentHash,
      }),
    );
    // Starts only once there is a ticket. Errors while hashing or requesting the ticket don't
    // trigger a deletion.
    try {
      await measure('uploadMs', sendBytes(ticket, file));
      const record = await measure(
        'completeMs',
        read<AttachmentRecord>(
          `${getUploadsPath(conversationId)}${apiPath`/${attachmentId}/complete`}`,
          errorWithMessage('Failed to finalize attachment upload'),
          jsonRequest('POST', { attachment_id: attachmentId, content_hash: contentHash }),
        ),
      );
      status = record.status || 'unknown';
      return record;
    } catch (error) {
      // Deletes the attachment, because the upload may have succeeded despite the error.
      deleteAttachment(conversationId, attachmentId).catch(() => {});
      // The deletion isn't awaited and its own failure is ignored, so the caller gets the original
      // error without delay.
      throw error;
    }
  } finally {
    logStructured('[attachments] upload timings', {
      sizeBytes: file.size,
      mimeType,
      status,
      ...timings,
      totalMs: Math.round(performance.now() - startedAt),
    });
  }
}
