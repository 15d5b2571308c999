import type { CloudContext } from '../service-module';
import { createStatements } from '../statements';
import { createAttachmentFileStorage } from './attachment-files';

/** After this an upload that nobody has completed is given up. */
const UPLOAD_LASTS = 24 * 60 * 60_000;

export interface AttachmentRow {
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

/** The records of attachments, with the files that belong to them. */
export function createAttachmentStore(
  { database, now }: Pick<CloudContext, 'database' | 'now'>,
  dataFolder: string,
) {
  const { one, all, run } = createStatements(database);
  const insert = run(
    `INSERT INTO attachments (id, conversation_id, uploaded_by, filename, size, mime_type, content_hash, status, uploaded_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, 'announced', ?) ON CONFLICT DO NOTHING`,
  );
  const read = one<AttachmentRow>('SELECT * FROM attachments WHERE id = ?');
  const remove = run('DELETE FROM attachments WHERE id = ?');
  const listOf = all<AttachmentRow>(
    'SELECT * FROM attachments WHERE conversation_id = ? ORDER BY uploaded_at, id',
  );
  const removeBrokenUploads = all<{ id: string }>(
    "DELETE FROM attachments WHERE status = 'announced' AND uploaded_at < ? RETURNING id",
  );
  const files = createAttachmentFileStorage(dataFolder, (id) => read(id) !== null);

  function giveUpBrokenUploads(): void {
    const before = new Date(now() - UPLOAD_LASTS).toISOString();
    for (const { id } of removeBrokenUploads(before)) void files.discard(id);
  }
  giveUpBrokenUploads();

  return {
    read,
    hasFile: files.has,
    readFile: files.read,
    writeFile: files.write,
    complete: run("UPDATE attachments SET status = 'ready' WHERE id = ?"),
    readyOf: (conversationId: string) =>
      listOf(conversationId).filter((row) => row.status === 'ready'),

    /** False when the id belongs to another file; the same one may be announced again. */
    announce(file: Omit<AttachmentRow, 'status' | 'uploaded_at'>): boolean {
      giveUpBrokenUploads();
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

    /** Inside the caller's transaction; the files go with the function that it answers. */
    forgetConversation(conversationId: string): () => void {
      const rows = listOf(conversationId);
      for (const row of rows) remove(row.id);
      return () => {
        for (const row of rows) void files.discard(row.id);
      };
    },
  };
}
