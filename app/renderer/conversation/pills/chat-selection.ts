import type { ContextSourceKind } from './context-pill';
import { isContextSourceKind } from './context-source-kinds';
import type { SelectedPassage } from './selected-text-pill';

export interface ChatSelection extends SelectedPassage {
  range: Range;
  rect: DOMRect;
}

const findRegion = (node: Node): HTMLElement | null =>
  (node instanceof Element ? node : node.parentElement)?.closest<HTMLElement>(
    '[data-chat-selectable="true"]',
  ) ?? null;

function readSource(
  region: HTMLElement,
): { blockId: string; sourceKind: ContextSourceKind } | null {
  const { blockId, sourceKind } = region.dataset;
  return blockId && isContextSourceKind(sourceKind) ? { blockId, sourceKind } : null;
}

/** Returns the passage that the user has selected, or null if it isn't within a single text that can be quoted. */
export function readChatSelection({ container }: { container: Element }): ChatSelection | null {
  const selection = window.getSelection();
  if (!selection || selection.rangeCount === 0 || selection.isCollapsed) return null;
  const range = selection.getRangeAt(0).cloneRange();
  const region = findRegion(range.startContainer);
  if (!region || region !== findRegion(range.endContainer) || !container.contains(region)) {
    return null;
  }
  // Prompts can be displayed inside an answer. They have their own selection handler, so a selection in them is ignored
  // here.
  if (region.closest('.chat-user-message-group')?.contains(container) === false) return null;
  const source = readSource(region);
  const text = selection.toString().trim();
  return source && text ? { ...source, text, range, rect: range.getBoundingClientRect() } : null;
}
