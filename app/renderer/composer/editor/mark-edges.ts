import { Extension } from '@tiptap/core';
import type { Mark } from '@tiptap/pm/model';
import { Plugin, type Selection } from '@tiptap/pm/state';

/**
 * If the cursor is at the edge of formatted text, returns the marks (such as bold) that the text before and after it
 * has in common. Newly typed text gets only these marks. Returns null if the cursor is anywhere else.
 */
export function getMarksSharedByBothSidesOfCursor({ $from }: Selection): Mark[] | null {
  const inherited = $from.marks();
  const around = [$from.nodeBefore, $from.nodeAfter];
  const marks = inherited.filter((mark) => around.every((text) => mark.isInSet(text?.marks ?? [])));
  return marks.length < inherited.length ? marks : null;
}

/**
 * Ends a mark, such as bold, when the cursor is moved to its edge. Text typed without moving the cursor keeps the mark.
 */
export const endMarksAtEdge = Extension.create({
  name: 'besideMarks',
  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction(transactions, _, { selection, tr }) {
        const isMoved =
          transactions.some(({ selectionSet }) => selectionSet) &&
          transactions.every(({ docChanged }) => !docChanged);
        const marks =
          isMoved && selection.empty ? getMarksSharedByBothSidesOfCursor(selection) : null;
        return marks && tr.setStoredMarks(marks);
      },
    }),
  ],
});
