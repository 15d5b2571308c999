/*
 * Removes one attachment. A failed upload also uses this to clean up, when the service may have
 * nothing stored and answer with 404.
 */
import { apiFetch } from '../../session/api-fetch';
import { apiPath, errorWithStatus } from '../request';

/** Deletes an attachment. Succeeds also if it doesn't exist anymore. */
export async function deleteAttachment(
  conversationId: string,
  attachmentId: string,
): Promise<void> {
  const path = apiPath`/chat/conversations/${conversationId}/attachments/${attachmentId}`;
  const response = await apiFetch(path, { method: 'DELETE' });
  if (!response.ok && response.status !== 404) {
    await errorWithStatus('Failed to delete attachment')(response);
  }
}
