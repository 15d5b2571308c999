import type { CloudContext } from '../service-module';
import { createPreparedStatementFactory } from '../statements';
import { createAttachmentFileStorage } from './attachment-files';

/** How long an upload may remain incomplete before it is deleted. */
const UPLOAD_LIFETIME_MS = 24 * 60 * 60_000;

export interface AttachmentRow {
  id: string;
  conversation_id: string;
  uploaded_by: string;
  filename: string;
  size: number;
  mime_type: string;
  content_hash: string;
  /** "announced" while the file is being uploaded, and "ready" afterwards. */
  status: 'announced' | 'ready';
  uploaded_at: string;
}

/** Stores the records of attachments, together with their files. */
export function createAttachmentStore(
  { database, now }: Pick<CloudContext, 'database' | 'now'>,
  dataFolder: string,
) {
  const { one, all, run } = createPreparedStatementFactory(database);
  const insert = run(
    `INSERT INTO attachments (id, conversation_id, uploaded_by, filename, size, mime_type, content_hash, status, uploaded_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, 'announced', ?) ON CONFLICT DO NOTHING`,
  );
  const read = one<AttachmentRow>('SELECT * FROM attachments WHERE id = ?');
  const remove = run('DELETE FROM attachments WHERE id = ?');
  const listOf = all<AttachmentRow>(
    'SELECT * FROM attachments WHERE conversation_id = ? ORDER BY uploaded_at, id',
  );
  const deleteUploadsBefore = all<{ id: string }>(
    "DELETE FROM attachments WHERE status = 'announced' AND uploaded_at < ? RETURNING id",
  );
  const files = createAttachmentFileStorage(dataFolder, (id) => read(id) !== null);

  function deleteExpiredUploads(): void {
    const oldestAllowed = new Date(now() - UPLOAD_LIFETIME_MS).toISOString();
    for (const { id } of deleteUploadsBefore(oldestAllowed)) void files.discard(id);
  }
  deleteExpiredUploads();

  return {
    read,
    hasFile: files.has,
    readFile: files.read,
    writeFile: files.write,
    complete: run("UPDATE attachments SET status = 'ready' WHERE id = ?"),
    readyOf: (conversationId: string) =>
      listOf(conversationId).filter((row) => row.status === 'ready'),

    /**
     * Creates the record of a file before its upload. Calling this again for the same file has no effect. Returns false
     * if the ID already belongs to another file.
     */
    announce(file: Omit<AttachmentRow, 'status' | 'uploaded_at'>): boolean {
      deleteExpiredUploads();
      const { id, conversation_id, uploaded_by, content_hash } = file;
      const { filename, size, mime_type } = file;
      const time = new Date(now()).toISOString();
      insert(id, conversation_id, uploaded_by, filename, size, mime_type, content_hash, time);
      const row = read(id);
      return (
        row?.conversation_id === conversation_id &&
        row.uploaded_by === uploaded_by &&
        row.content_hash === content_hash
      );
    },

    async remove(id: string): Promise<void> {
      remove(id);
      await files.discard(id);
    },

    /**
     * Deletes the records of a conversation's attachments. Must be called in a transaction. Returns a function that
     * deletes the files after the transaction.
     */
    forgetConversation(conversationId: string): () => void {
      const rows = listOf(conversationId);
      for (const row of rows) remove(row.id);
      return () => {
        for (const row of rows) void files.discard(row.id);
      };
    },
  };
}
