import { Extension } from '@tiptap/core';
import type { Mark } from '@tiptap/pm/model';
import { Plugin, type Selection } from '@tiptap/pm/state';

/**
 * Returns the marks, such as bold, for text that is typed where formatting begins or ends: those that the text on both
 * sides has. Returns null anywhere else.
 */
export function getMarksAtEdge({ $from }: Selection): Mark[] | null {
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
        const marks = isMoved && selection.empty ? getMarksAtEdge(selection) : null;
        return marks && tr.setStoredMarks(marks);
      },
    }),
  ],
});
