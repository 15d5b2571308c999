import type { ContextSourceKind } from './context-pill';

/** What a text on the page has to carry so that its passages can be quoted in a prompt. */
export const selectableRegion = (blockId: string, sourceKind: ContextSourceKind) => ({
  'data-chat-selectable': 'true',
  'data-block-id': blockId,
  'data-source-kind': sourceKind,
});
