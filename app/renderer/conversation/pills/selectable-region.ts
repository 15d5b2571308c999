import type { ContextSourceKind } from './context-pill';

/** Returns the attributes that a text on the page needs so that its passages can be quoted in a prompt. */
export const getHtmlAttributesForQuotableText = (
  textBlockId: string,
  sourceKind: ContextSourceKind,
) => ({
  'data-chat-selectable': 'true',
  'data-block-id': textBlockId,
  'data-source-kind': sourceKind,
});
