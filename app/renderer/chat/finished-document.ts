import { isRecord } from '../../../base/common/is-record';
import { mimeBaseType } from '../identity/preview-kind';
import type { ConversationEvents } from '../services/realtime/conversation-events';

type DocumentEvent = Pick<ConversationEvents['workflowEvent'][0], 'eventName' | 'data'>;

/**
 * Returns the path of the Markdown file that a turn has created in the project as its result, or null if there is none.
 */
export function findFinishedDocumentPath({ eventName, data }: DocumentEvent): string | null {
  const document = isRecord(data) ? data.final_artifact : null;
  if (eventName !== 'completed' || !isRecord(document)) return null;
  const { path, mime_type, attachment_id, conversation_id } = document;
  if (typeof path !== 'string' || !/\.md$/i.test(path)) return null;
  const isElsewhere = typeof attachment_id === 'string' || typeof conversation_id === 'string';
  const isMarkdown = typeof mime_type !== 'string' || mimeBaseType(mime_type) === 'text/markdown';
  return isMarkdown && !isElsewhere ? path : null;
}
