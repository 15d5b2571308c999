import { Extension } from '@tiptap/core';
import type { Mark } from '@tiptap/pm/model';
import { Plugin, type Selection } from '@tiptap/pm/state';

/** The marks of what is written behind code, for example, or before it; null where nothing ends. */
export function marksBeside({ $from }: Selection): Mark[] | null {
  const inherited = $from.marks();
  const around = [$from.nodeBefore, $from.nodeAfter];
  const marks = inherited.filter((mark) => around.every((text) => mark.isInSet(text?.marks ?? [])));
  return marks.length < inherited.length ? marks : null;
}

/** Whoever goes to the end of a mark writes behind it. Whoever is typing there stays within it. */
export const besideMarks = Extension.create({
  name: 'besideMarks',
  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction(transactions, _, { selection, tr }) {
        const isMoved =
          transactions.some(({ selectionSet }) => selectionSet) &&
          transactions.every(({ docChanged }) => !docChanged);
        const marks = isMoved && selection.empty ? marksBeside(selection) : null;
        return marks && tr.setStoredMarks(marks);
      },
    }),
  ],
});
