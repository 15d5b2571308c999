import { createHash, createHmac } from 'node:crypto';
import type { Context } from 'hono';
import { z } from 'zod';
import { isSameSecret } from '../../../base/node/same-secret';
import { type CloudArea, type CloudContext, type CloudEnvironment, CloudError } from '../area';
import { requireParticipant } from '../caller-checks';
import { readBody } from '../request-body';
import { createStatements } from '../statements';
import { createAttachmentFiles } from './attachment-files';

export const LARGEST_ATTACHMENT = 10 * 1024 * 1024;
const TICKET_LASTS = 15 * 60_000;
/** After this an upload that nobody has completed is given up. */
const UPLOAD_LASTS = 24 * 60 * 60_000;

interface AttachmentRow {
  id: string;
  conversation_id: string;
  uploaded_by: string;
  filename: string;
  size: number;
  mime_type: string;
  content_hash: string;
  /** An announced file becomes ready with its completion. */
  status: 'announced' | 'ready';
  uploaded_at: string;
}

const attachmentId = z.string().regex(/^att_[0-9a-f]{32}$/);
const digest = z.string().regex(/^[0-9a-f]{64}$/);
const uploadBody = z.object({
  filename: z.string().min(1).max(1000),
  size: z.number().int().min(0),
  mime_type: z.string().min(1).max(200),
  content_hash: digest,
});
const completeBody = z.object({ attachment_id: attachmentId, content_hash: digest });
const preflightBody = z.object({
  attachment_ids: z.array(z.string()).max(1000),
  context_pills: z.array(z.unknown()).nullish(),
});

const record = (row: AttachmentRow) => ({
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

const gone = () => new CloudError(404, 'attachment_not_found', 'This attachment is gone.');

/**
 * The service by its other name, which is another origin: the desktop looks at every request to the
 * first one, and large bodies would be slow on that way.
 */
const uploadAddress = (address: string) => address.replace('127.0.0.1', 'localhost');

/** Files that people send with their prompts: a signed upload, then bytes that match their digest. */
export function createAttachments(
  context: CloudContext,
  dataFolder: string,
): {
  area: CloudArea;
  /** Inside the caller's transaction; the files go with the function that it answers. */
  forgetConversation(conversationId: string): () => void;
} {
  const { database } = context;
  const key = context.keyFor('attachment-uploads');
  const { one, all, run } = createStatements(database);
  const insert = run(
    `INSERT INTO attachments (id, conversation_id, uploaded_by, filename, size, mime_type, content_hash, status, uploaded_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, 'announced', ?) ON CONFLICT DO NOTHING`,
  );
  const read = one<AttachmentRow>('SELECT * FROM attachments WHERE id = ?');
  const ready = run("UPDATE attachments SET status = 'ready' WHERE id = ?");
  const remove = run('DELETE FROM attachments WHERE id = ?');
  const listOf = all<AttachmentRow>(
    'SELECT * FROM attachments WHERE conversation_id = ? ORDER BY uploaded_at, id',
  );
  const removeBrokenUploads = all<{ id: string }>(
    "DELETE FROM attachments WHERE status = 'announced' AND uploaded_at < ? RETURNING id",
  );
  const files = createAttachmentFiles(dataFolder, (id) => read(id) !== null);

  function giveUpBrokenUploads(): void {
    const before = new Date(context.now() - UPLOAD_LASTS).toISOString();
    for (const { id } of removeBrokenUploads(before)) void files.discard(id);
  }
  giveUpBrokenUploads();

  const signature = (id: string, expires: number) =>
    createHmac('sha256', key).update(`${id}:${expires}`).digest('base64url');

  const isSigned = (id: string, expires: number, given: string) =>
    expires > context.now() && isSameSecret(given, signature(id, expires));

  function attachmentOf(c: Context<CloudEnvironment>): AttachmentRow {
    const { id: conversation } = requireParticipant(context, c);
    const row = read(c.req.param('attachment') ?? '');
    if (row?.conversation_id !== conversation) throw gone();
    return row;
  }

  const area: CloudArea = {
    name: 'attachments',
    openRoutes(app) {
      // The ticket's signature stands for the caller here.
      app.put('/attachment-uploads/:attachment', async (c) => {
        const id = c.req.param('attachment');
        const { expires = '', signature: given = '' } = c.req.query();
        if (!isSigned(id, Number(expires), given)) {
          throw new CloudError(403, 'upload_expired', 'This upload is no longer allowed.');
        }
        const row = read(id);
        if (!row) throw gone();
        const bytes = Buffer.from(c.get('body'));
        const hash = createHash('sha256').update(bytes).digest('hex');
        if (bytes.length !== row.size || hash !== row.content_hash) {
          throw new CloudError(
            400,
            'content_mismatch',
            'The file changed while it was sent.',
            true,
          );
        }
        if (row.status === 'announced') await files.write(id, bytes);
        return c.body(null, 204);
      });
    },
    routes(app) {
      const base = '/chat/conversations/:id/attachments';

      app.get(base, (c) =>
        c.json(
          listOf(requireParticipant(context, c).id)
            .filter((row) => row.status === 'ready')
            .map(record),
        ),
      );

      app.post(`${base}/preflight`, (c) => {
        const { id: conversation } = requireParticipant(context, c);
        const { attachment_ids } = readBody(c, preflightBody);
        const known = listOf(conversation).filter((row) => row.status === 'ready');
        const missing = attachment_ids.filter(
          (given) => !known.some((row) => row.id === given || row.filename === given),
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
        const id = attachmentId.safeParse(c.req.header('X-Vostrel-Attachment-Id')).data;
        if (!id) {
          throw new CloudError(422, 'invalid_attachment_id', 'The attachment has no valid id.');
        }
        if (body.size > LARGEST_ATTACHMENT) {
          throw new CloudError(413, 'attachment_too_large', 'File exceeds 10 MB limit');
        }
        giveUpBrokenUploads();
        const { userId } = c.get('caller');
        const time = new Date(context.now()).toISOString();
        const { filename, size, mime_type, content_hash } = body;
        insert(id, conversation, userId, filename, size, mime_type, content_hash, time);
        const row = read(id);
        if (
          !row ||
          row.conversation_id !== conversation ||
          row.uploaded_by !== userId ||
          row.content_hash !== content_hash
        ) {
          throw new CloudError(409, 'attachment_id_taken', 'This attachment id is taken.');
        }
        const expires = context.now() + TICKET_LASTS;
        const query = new URLSearchParams({
          expires: String(expires),
          signature: signature(id, expires),
        });
        return c.json({
          attachment_id: id,
          upload_url: `${uploadAddress(context.address())}/attachment-uploads/${id}?${query}`,
          method: 'PUT',
          headers: { 'Content-Type': 'application/octet-stream' },
        });
      });

      app.post(`${base}/uploads/:attachment/complete`, (c) => {
        const row = attachmentOf(c);
        const body = readBody(c, completeBody);
        if (body.attachment_id !== row.id || body.content_hash !== row.content_hash) {
          throw new CloudError(409, 'content_mismatch', 'This is another file than announced.');
        }
        if (row.status === 'announced') {
          if (!files.has(row.id)) {
            throw new CloudError(409, 'upload_incomplete', 'The file has not arrived yet.', true);
          }
          ready(row.id);
        }
        return c.json(record({ ...row, status: 'ready' }));
      });

      app.get(`${base}/by-id/:attachment/content`, async (c) => {
        const row = attachmentOf(c);
        if (row.status !== 'ready') throw gone();
        return c.body(new Uint8Array(await files.read(row.id)), 200, {
          'Content-Type': 'application/octet-stream',
          'X-Content-Type-Options': 'nosniff',
          'Content-Disposition': 'attachment',
        });
      });

      app.delete(`${base}/:attachment`, async (c) => {
        const row = attachmentOf(c);
        const { userId } = c.get('caller');
        const hosts = context.conversationRole(userId, row.conversation_id) === 'host';
        if (!hosts && row.uploaded_by !== userId) {
          throw new CloudError(403, 'not_yours', 'Only its sender and the host can remove it.');
        }
        remove(row.id);
        await files.discard(row.id);
        return c.body(null, 204);
      });
    },
  };

  return {
    area,
    forgetConversation(id) {
      const rows = listOf(id);
      for (const row of rows) remove(row.id);
      return () => {
        for (const row of rows) void files.discard(row.id);
      };
    },
  };
}
