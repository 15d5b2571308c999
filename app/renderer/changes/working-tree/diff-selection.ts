import { createSnapshotStore } from '../../services/snapshot-store';
import { type DiffRow, isHunk } from './diff-columns';

/** The column and the row that an end of the selection lies in, and how far it is into the line. */
interface SelectionEnd {
  column: Element;
  row: number;
  offset: number;
}

export const ROW_ATTRIBUTE = 'data-diff-row';
const COLUMN = '.diff-column__lines';

function endOf(node: Node | null, offset: number): SelectionEnd | null {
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

/** Both ends of what is selected, the upper one first; null outside of a diff's lines. A click is both. */
export function readSelection(): [SelectionEnd, SelectionEnd] | null {
  const selection = document.getSelection();
  if (!selection) return null;
  const anchor = endOf(selection.anchorNode, selection.anchorOffset);
  const focus = endOf(selection.focusNode, selection.focusOffset);
  if (!anchor || !focus || anchor.column !== focus.column) return null;
  const isForward = anchor.row - focus.row || anchor.offset - focus.offset;
  return isForward <= 0 ? [anchor, focus] : [focus, anchor];
}

export const textOfRow = (row: DiffRow | undefined): string =>
  row ? (isHunk(row) ? row.header : row.text) : '';

/** From the data: of a long selection only the ends are on the page. */
export function selectedText(
  rows: readonly DiffRow[],
  [from, to]: [Pick<SelectionEnd, 'row' | 'offset'>, Pick<SelectionEnd, 'row' | 'offset'>],
): string {
  const lines: string[] = [];
  for (let index = from.row; index <= to.row; index++) {
    const row = rows[index];
    if (!row) continue;
    const end = index === to.row ? to.offset : undefined;
    lines.push(textOfRow(row).slice(index === from.row ? from.offset : 0, end));
  }
  return lines.join('\n');
}

/** The ends of the selection: they stay on the page wherever one scrolls. */
export const selectionStore = createSnapshotStore<ReturnType<typeof readSelection>>(null, () => {
  const read = () => selectionStore.publish(readSelection());
  document.addEventListener('selectionchange', read);
  return () => document.removeEventListener('selectionchange', read);
});
