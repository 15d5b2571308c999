/**
 * Returns whether text in the element is selected. If so, its click handler should do nothing, because the click only
 * ended the selection.
 */
export function hasSelectionIn(element: Element): boolean {
  const selection = document.getSelection();
  return (
    selection !== null &&
    !selection.isCollapsed &&
    [selection.anchorNode, selection.focusNode].some((node) => element.contains(node))
  );
}
