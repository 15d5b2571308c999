/*
 * Takes a file through three requests: the announcement creates a record and returns a signed
 * address, a PUT to that address stores the bytes, and completing marks the record as ready.
 * Listing, preflight and download consider only ready attachments. The upload itself relies on the
 * signature, whereas the other routes first call requireParticipant for the conversation. Records
 * and files live in the store, which the module also uses to let other code delete the attachments
 * of a conversation or get their names.
 */
import { createHash } from 'node:crypto';
import type { Context } from 'hono';
import { z } from 'zod';
import { ATTACHMENT_TOO_LARGE, MAX_ATTACHMENT_BYTES } from '../../../base/common/attachment-limit';
import { readBody } from '../request-body';
import { requireParticipant } from '../request-checks';
import {
  type CloudContext,
  type CloudEnvironment,
  CloudError,
  type CloudServiceModule,
} from '../service-module';
import { type AttachmentRow, createAttachmentStore } from './attachment-store';
import { createUploadAddressSigner } from './upload-tickets';

/**
 * The ID becomes the file name in the attachment folder, so this pattern must not admit path
 * separators or dots.
 */
const attachmentId = z.string().regex(/^att_[0-9a-f]{32}$/);
/**
 * Only lowercase digits match, because the upload compares this text directly with the lowercase
 * result of digest('hex').
 */
const digest = z.string().regex(/^[0-9a-f]{64}$/);
const uploadBody = z.object({
  filename: z.string().min(1).max(1000),
  size: z.number().int().min(0),
  mime_type: z.string().min(1).max(200),
  content_hash: digest,
});
const completeBody = z.object({ attachment_id: attachmentId, content_hash: digest });
/**
 * The entries are plain strings rather than attachment IDs because the preflight also accepts file
 * names.
 */
const preflightBody = z.object({
  attachment_ids: z.array(z.string()).max(1000),
  context_pills: z.array(z.unknown()).nullish(),
});

const attachmentRecord = (row: AttachmentRow) => ({
  attachment_id: row.id,
  filename: row.filename,
  size: row.size,
  mime_type: row.mime_type,
  status: row.status,
  error: null,
  warning: null,
  content_hash: row.content_hash,
  generation: 1,
  uploaded_at: row.uploaded_at,
});

/**
 * Creates a new error for each use, so that its stack trace shows where it was thrown.
 */
const attachmentNotFound = () =>
  new CloudError(404, 'attachment_not_found', 'This attachment no longer exists.');

/**
 * Handles the files that users attach to prompts. The client uploads each file to a signed address, and the content
 * must match the hash that the client has announced.
 */
export function createAttachmentModule(context: CloudContext, dataFolder: string) {
  const store = createAttachmentStore(context, dataFolder);
  const tickets = createUploadAddressSigner(context);

  function attachmentOf(c: Context<CloudEnvironment>): AttachmentRow {
    const { id: conversation } = requireParticipant(context, c);
    const row = store.read(c.req.param('attachment') ?? '');
    // This one comparison covers both a missing record and an attachment of another conversation.
    // Both get the same 404, so the answer doesn't reveal that the ID exists elsewhere.
    if (row?.conversation_id !== conversation) throw attachmentNotFound();
    return row;
  }

  const module: CloudServiceModule = {
    name: 'attachments',
    openRoutes(app) {
      // Uploads need no access token, because the address contains a signature.
      app.put('/attachment-uploads/:attachment', async (c) => {
        const id = c.req.param('attachment');
        const { expires = '', signature = '' } = c.req.query();
        // Comes before the record is read, so that a request without a valid signature can't find
        // out which IDs exist.
        if (!tickets.isValid(id, Number(expires), signature)) {
          throw new CloudError(
            403,
            'upload_expired',
            'This upload has expired. Attach the file again.',
          );
        }
        // The record may have disappeared since the address was signed, because the attachment was
        // removed or the upload expired.
        const row = store.read(id);
        if (!row) throw attachmentNotFound();
        const bytes = c.get('body');
        const hash = createHash('sha256').update(bytes).digest('hex');
        // The size limit was applied to the announced size, so the real length must equal it. If 5
        // bytes were announced and 6 arrive, the upload fails even if the hash matches.
        if (bytes.length !== row.size || hash !== row.content_hash) {
          throw new CloudError(
            400,
            'content_mismatch',
            'The file changed during the upload. Attach it again.',
            true,
          );
        }
        // Once the attachment is ready, its file stays untouched. The bytes have just matched the
        // recorded hash, so a repeated upload can be confirmed without writing.
        if (row.status === 'announced') await store.writeFile(id, bytes);
        return c.body(null, 204);
      });
    },
    routes(app) {
      const base = '/chat/conversations/:id/attachments';

      app.get(base, (c) =>
        c.json(store.readyOf(requireParticipant(context, c).id).map(attachmentRecord)),
      );

      app.post(`${base}/preflight`, (c) => {
        const { id: conversation } = requireParticipant(context, c);
        const { attachment_ids } = readBody(c, preflightBody);
        const readyAttachments = store.readyOf(conversation);
        // An entry may be an ID or a file name: "notes.txt" passes if any ready attachment of this
        // conversation has that name. An empty list is allowed, since nothing is missing.
        const missing = attachment_ids.filter(
          (given) => !readyAttachments.some((row) => row.id === given || row.filename === given),
        );
        return c.json({
          allowed: missing.length === 0,
          message:
            missing.length === 0
              ? null
              : 'An attachment is no longer available. Remove it and attach the file again.',
          context_validated: true,
        });
      });

      app.post(`${base}/uploads`, (c) => {
        const { id: conversation } = requireParticipant(context, c);
        const body = readBody(c, uploadBody);
        // A missing header and a malformed ID both give undefined here. The client chooses the ID,
        // so it can repeat the request for the same file without creating a second record.
        const id = attachmentId.safeParse(c.req.header('X-Vostrel-Attachment-Id')).data;
        if (!id) {
          throw new CloudError(
            422,
            'invalid_attachment_id',
            'The file could not be attached. Attach it again.',
          );
        }
        // Refuses the file before a record exists and before the client sends any content.
        if (body.size > MAX_ATTACHMENT_BYTES) {
          throw new CloudError(413, 'attachment_too_large', ATTACHMENT_TOO_LARGE);
        }
        // The result is false if the ID already belongs to another conversation, uploader or
        // content hash. Repeating an identical announcement succeeds, and the client gets an
        // upload address again.
        const isOwn = store.announce({
          ...body,
          id,
          conversation_id: conversation,
          uploaded_by: c.get('caller').userId,
        });
        if (!isOwn) {
          throw new CloudError(
            409,
            'attachment_id_taken',
            'The file could not be attached. Attach it again.',
          );
        }
        return c.json({
          attachment_id: id,
          upload_url: tickets.urlFor(id),
          method: 'PUT',
          headers: { 'Content-Type': 'application/octet-stream' },
        });
      });

      app.post(`${base}/uploads/:attachment/complete`, (c) => {
        const row = attachmentOf(c);
        const body = readBody(c, completeBody);
        if (body.attachment_id !== row.id || body.content_hash !== row.content_hash) {
          throw new CloudError(
            409,
            'content_mismatch',
            'The file changed during the upload. Attach it again.',
          );
        }
        // Completing a ready attachment again skips this block and returns its record, so a client
        // can repeat the request if it missed the answer.
        if (row.status === 'announced') {
          // The upload writes the file only after its size and hash have matched, so it is enough
          // to check that the file exists.
          if (!store.hasFile(row.id)) {
            throw new CloudError(
              409,
              'upload_incomplete',
              'The file is still being uploaded. Try again in a moment.',
              true,
            );
          }
          store.complete(row.id);
        }
        // The row was read before the update and may still say "announced", so the answer sets the
        // new status itself.
        return c.json(attachmentRecord({ ...row, status: 'ready' }));
      });

      app.get(`${base}/by-id/:attachment/content`, async (c) => {
        const row = attachmentOf(c);
        // An unfinished upload looks like a missing attachment, even if its file is already on
        // disk.
        if (row.status !== 'ready') throw attachmentNotFound();
        // The recorded MIME type comes from the uploader, so the response doesn't use it. The
        // generic type and the download disposition keep browsers from displaying the content as a
        // page.
        return c.body(new Uint8Array(await store.readFile(row.id)), 200, {
          'Content-Type': 'application/octet-stream',
          'X-Content-Type-Options': 'nosniff',
          'Content-Disposition': 'attachment',
        });
      });

      app.delete(`${base}/:attachment`, async (c) => {
        const row = attachmentOf(c);
        const { userId } = c.get('caller');
        // The host may remove any attachment of the conversation, and other participants only
        // those that they uploaded themselves.
        const hosts = context.conversationRole(userId, row.conversation_id) === 'host';
        if (!hosts && row.uploaded_by !== userId) {
          throw new CloudError(
            403,
            'not_yours',
            'Only the host and the person who attached this file can remove it.',
          );
        }
        await store.remove(row.id);
        return c.body(null, 204);
      });
    },
  };

  return {
    module,
    forgetConversation: store.forgetConversation,
    // Lists only ready attachments, in the order in which they were announced. Two attachments
    // with the same name both appear.
    filesOf: (conversationId: string) =>
      store.readyOf(conversationId).map(({ filename }) => filename),
  };
}
