import { Extension } from '@tiptap/core';
import type { Mark } from '@tiptap/pm/model';
import { Plugin, type Selection } from '@tiptap/pm/state';

/**
 * If the cursor is where formatting begins or ends, returns the marks, such as bold, that the text on both sides has.
 * Newly typed text gets these marks. Returns null anywhere else.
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
