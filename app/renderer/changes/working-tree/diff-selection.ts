import { createSnapshotStore } from '../../services/snapshot-store';
import { type DiffRow, isHunk } from './diff-columns';

/** One end of the selection: its column, its row, and its offset in the line. */
interface SelectionEnd {
  column: Element;
  row: number;
  offset: number;
}

export const ROW_ATTRIBUTE = 'data-diff-row';
const COLUMN = '.diff-column__lines';

function getSelectionEnd(node: Node | null, offset: number): SelectionEnd | null {
  const element = node instanceof Element ? node : node?.parentElement;
  const rowElement = element?.closest(`[${ROW_ATTRIBUTE}]`);
  const column = rowElement?.closest(COLUMN);
  if (!node || !rowElement || !column) return null;
  const before = document.createRange();
  before.setStart(rowElement, 0);
  before.setEnd(node, offset);
  const row = Number(rowElement.getAttribute(ROW_ATTRIBUTE));
  return { column, row, offset: before.toString().length };
}

/** Returns both ends of the selection, the upper one first, or null if they aren't in the same column of a diff. */
export function getDiffSelection(): [SelectionEnd, SelectionEnd] | null {
  const selection = document.getSelection();
  if (!selection) return null;
  const anchor = getSelectionEnd(selection.anchorNode, selection.anchorOffset);
  const focus = getSelectionEnd(selection.focusNode, selection.focusOffset);
  if (!anchor || !focus || anchor.column !== focus.column) return null;
  const order = anchor.row - focus.row || anchor.offset - focus.offset;
  return order <= 0 ? [anchor, focus] : [focus, anchor];
}

export function getDiffRowText(row: DiffRow | undefined): string {
  if (!row) return '';
  return isHunk(row) ? row.header : row.text;
}

/**
 * Returns the selected text. Reads it from the rows' data, because the middle of a long selection may not be rendered.
 */
export function getSelectedText(
  rows: readonly DiffRow[],
  [from, to]: [Pick<SelectionEnd, 'row' | 'offset'>, Pick<SelectionEnd, 'row' | 'offset'>],
): string {
  const lines: string[] = [];
  for (let index = from.row; index <= to.row; index++) {
    const row = rows[index];
    if (!row) continue;
    const end = index === to.row ? to.offset : undefined;
    lines.push(getDiffRowText(row).slice(index === from.row ? from.offset : 0, end));
  }
  return lines.join('\n');
}

/** Stores both ends of the selection, so that their rows stay rendered while the user scrolls. */
export const selectionStore = createSnapshotStore<ReturnType<typeof getDiffSelection>>(null, () => {
  const read = () => selectionStore.publish(getDiffSelection());
  document.addEventListener('selectionchange', read);
  return () => document.removeEventListener('selectionchange', read);
});
