/*
 * Converts pills to payloads with snake_case keys, in the form that the parsers of this folder
 * read. The comment of a selected text travels inside `text`, whereas an annotation has a field
 * for it. Previews, creation times and the `truncated` flag aren't sent; for a selected text, the
 * reader can infer the cut from the counts.
 */
import type { BrowserAnnotationTarget } from '../../../features/browser-workspace/contract/annotations';
import type { BrowserAnnotationPill, ContextPill } from './context-pill';
import { frameSelectedTextComment } from './selected-text-comment';

function serializeAnnotationTarget(target: BrowserAnnotationTarget) {
  const { kind, id, rect } = target;
  // Regions have a rectangle in the document instead of the properties of an element. The return
  // also narrows the type for the lines below.
  if (target.kind === 'region') return { kind, id, rect, document_rect: target.documentRect };
  const { selector, tag, role, name, textPreview: text_preview, row } = target;
  return { kind, id, rect, selector, tag, role, name, text_preview, ...(row && { row }) };
}

const serializeAnnotation = (pill: BrowserAnnotationPill) => ({
  kind: pill.kind,
  client_context_id: pill.id,
  annotation_id: pill.annotationId,
  source: {
    workspace_id: pill.source.workspaceId,
    tab_id: pill.source.tabId,
    document_id: pill.source.documentId,
  },
  page: pill.page,
  target: serializeAnnotationTarget(pill.target),
  comment: pill.comment,
  ...(pill.screenshotAttachmentId && { screenshot_attachment_id: pill.screenshotAttachmentId }),
  ...(pill.warning && { warning: pill.warning }),
});

/** Serializes a context item for the command that is sent to the agent. */
export function serializeContextPill(pill: ContextPill) {
  switch (pill.kind) {
    case 'browser_annotation':
      return serializeAnnotation(pill);
    case 'selected_text': {
      // With the comment "abc" and the text "Hello", cut from 12 characters, the framed text has
      // 63 characters and the count is 12 + 63 - 5 = 70. The parser subtracts the frame's 58 and
      // gets 12 again.
      const textWithComment = frameSelectedTextComment(pill.comment, pill.text);
      return {
        kind: pill.kind,
        client_context_id: pill.id,
        text: textWithComment,
        source_message_id: pill.sourceMessageId,
        source_block_id: pill.sourceBlockId,
        source_kind: pill.sourceKind,
        // The length that the passage and its comment would have if the passage had not been shortened.
        original_char_count: pill.originalCharCount + textWithComment.length - pill.text.length,
      };
    }
    case 'assistant_response':
      return {
        kind: pill.kind,
        client_context_id: pill.id,
        text: pill.text,
        source_message_id: pill.sourceMessageId,
        source_block_ids: pill.sourceBlockIds,
        action: pill.action,
        original_char_count: pill.originalCharCount,
      };
  }
}
