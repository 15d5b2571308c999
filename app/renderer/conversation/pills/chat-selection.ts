import type { ContextSourceKind } from './context-pill';
import { isContextSourceKind } from './context-source-kinds';
import type { SelectedPassage } from './selected-text-pill';

export interface ChatSelection extends SelectedPassage {
  range: Range;
  rect: DOMRect;
}

const regionOf = (node: Node): HTMLElement | null =>
  (node instanceof Element ? node : node.parentElement)?.closest<HTMLElement>(
    '[data-chat-selectable="true"]',
  ) ?? null;

function sourceOf(region: HTMLElement): { blockId: string; sourceKind: ContextSourceKind } | null {
  const { blockId, sourceKind } = region.dataset;
  return blockId && isContextSourceKind(sourceKind) ? { blockId, sourceKind } : null;
}

/** The passage that the user has marked; null unless it lies in one text that can be quoted. */
export function readChatSelection({ container }: { container: Element }): ChatSelection | null {
  const selection = window.getSelection();
  if (!selection || selection.rangeCount === 0 || selection.isCollapsed) return null;
  const range = selection.getRangeAt(0).cloneRange();
  const region = regionOf(range.startContainer);
  if (!region || region !== regionOf(range.endContainer) || !container.contains(region)) {
    return null;
  }
  // A prompt that stands in an answer is quoted as that prompt.
  if (region.closest('.chat-user-message-group')?.contains(container) === false) return null;
  const source = sourceOf(region);
  const text = selection.toString().trim();
  return source && text ? { ...source, text, range, rect: range.getBoundingClientRect() } : null;
}
