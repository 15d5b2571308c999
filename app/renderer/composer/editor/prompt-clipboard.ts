import type { Editor } from '@tiptap/core';
import { type Node as DocumentNode, type Fragment, Slice } from '@tiptap/pm/model';
import { type EditorState, Selection, type Transaction } from '@tiptap/pm/state';
import { withLiteralStart, withoutLiteralStarts } from '../../conversation/sending/literal-lines';
import { marksBeside } from './beside-marks';
import { documentOf, textOf } from './prompt-document';
import { withLineFeeds } from './prompt-markdown';
import { referenceOf } from './reference-of';

/** The lines at both ends join those that they come into. */
function sliceOf(content: Fragment): Slice {
  const openAt = (end: DocumentNode | null) => (end?.type.name === 'paragraph' ? 1 : 0);
  return new Slice(content, openAt(content.firstChild), openAt(content.lastChild));
}

/** "24. December" is no second item. */
function isCounted({ content }: Slice, { $from }: Selection): boolean {
  const number = $from.node(-2)?.attrs.start + $from.index(-2) + ($from.parentOffset > 0 ? 1 : 0);
  return [undefined, 1, number].includes(content.firstChild?.attrs.start);
}

/** A list that comes to an item of its own kind goes on there; null for all else. */
function insertItems({ selection, tr }: EditorState, { content }: Slice): Transaction | null {
  const { $from, empty } = selection;
  const { parent, parentOffset } = $from;
  const [list, below, ...others] = content.content;
  const isAlone = !below || (below.textContent === '' && others.length === 0);
  const isAtEdge = empty && (parentOffset === 0 || parentOffset === parent.content.size);
  if (!list || !isAlone || !isAtEdge || $from.node(-2)?.type !== list.type || $from.index(-1) > 0)
    return null;
  const at = parentOffset > 0 ? $from.after(-1) : $from.before(-1);
  const isReplaced = $from.node(-1).childCount === 1 && parent.childCount === 0;
  tr.replaceWith(at, isReplaced ? $from.after(-1) : at, list.content);
  return tr.setSelection(Selection.near(tr.doc.resolve(at + list.content.size), -1));
}

/** What stands within one line, with its marks and links. */
function wordsOf({ content }: Slice): Slice {
  const { childCount, firstChild } = content;
  const isWithin = childCount === 1 && firstChild && !firstChild.isInline;
  return isWithin ? wordsOf(new Slice(firstChild.content, 0, 0)) : new Slice(content, 0, 0);
}

/** Whether a part of a list comes into one, for example: there it goes on with the same words. */
function isWithinSame({ content, openStart }: Slice, { $from }: Selection): boolean {
  let node = content.firstChild;
  for (let depth = $from.depth - openStart + 1; depth <= $from.depth; depth++) {
    if (depth < 1 || node?.type !== $from.node(depth).type) return false;
    node = node.firstChild;
  }
  return openStart > 0;
}

const isOfBlocks = ({ content, openStart }: Slice) =>
  openStart === 0 && !content.firstChild?.isInline;

/** What a draft was when something was last copied or cut out of it. */
let lastCopied: { state: EditorState; text: string } | null = null;

/** A cut that is taken back at once: the slice alone doesn't tell whole items from parts of them. */
function restoreCut({ doc, selection, tr }: EditorState, text: string): Transaction | null {
  if (!lastCopied || lastCopied.text !== text) return null;
  const { state: former } = lastCopied;
  const cut = former.tr.deleteSelection();
  if (!cut.doc.eq(doc) || !cut.selection.eq(selection)) return null;
  tr.replaceWith(0, doc.content.size, former.doc.content);
  return tr.setSelection(Selection.near(tr.doc.resolve(former.selection.to), -1));
}

/** Whoever has pasted code goes on behind its fence. */
function leaveCode(tr: Transaction): void {
  const { $from } = tr.selection;
  const { parent, parentOffset } = $from;
  if (!parent.type.spec.code || parentOffset < parent.content.size) return;
  const behind = $from.after();
  const line = parent.type.schema.nodes.paragraph;
  if (line && tr.doc.resolve(behind).nodeAfter?.type !== line) tr.insert(behind, line.create());
  tr.setSelection(Selection.near(tr.doc.resolve(behind + 1)));
}

/** `copied` is what the text was in a prompt. */
export function paste(editor: Editor, pasted: string, copied: Slice | null = null): void {
  const { state, schema, view } = editor;
  const restored = copied && restoreCut(state, withLineFeeds(pasted));
  if (restored) {
    view.dispatch(restored.setStoredMarks(marksBeside(restored.selection)).scrollIntoView());
    return;
  }
  const { $from, $to, from, to } = state.selection;
  const { parent, parentOffset } = $from;
  // Whoever has selected all of a draft replaces its code, too.
  const isCode = parent.isTextblock && (editor.isActive('codeBlock') || editor.isActive('code'));
  const written = withLineFeeds(pasted);
  const isBeforeWords = !copied && $to.parentOffset < $to.parent.content.size;
  const joinsWords =
    (parentOffset > 0 && /^[^\n]*\n*$/.test(written)) || (isBeforeWords && !written.includes('\n'));
  // Nobody wants the line break that a cell of a table brings along.
  const isCell = joinsWords && !copied && !parent.type.spec.code;
  const text = isCell ? written.replace(/\n+$/, '') : written;
  const isInItem = $from.node(-1)?.type.name === 'listItem';
  const read = (markdown: string) => sliceOf(documentOf(schema, markdown).content);
  const slice = () => {
    if (copied && !isOfBlocks(copied) && !text.includes('\n')) return wordsOf(copied);
    const isWhole = copied && copied.openStart <= 1 && copied.openEnd <= 1;
    if (isWhole && !(joinsWords && isOfBlocks(copied))) return sliceOf(copied.content);
    // Of a part of a list, for example, only the text says what it was.
    const beginsBlock = !joinsWords && (copied || parentOffset === 0 || isInItem);
    return read(beginsBlock ? text : withLiteralStart(text));
  };
  const insert = () => {
    const content = slice();
    const mayGoOn = copied || isCounted(content, state.selection);
    const items = mayGoOn ? insertItems(state, content) : null;
    if (items) return items;
    const isPart = copied && isWithinSame(copied, state.selection);
    // Of a line that begins no further item, a block would take the place of the item.
    const isLine = isInItem && !copied && !text.trimEnd().includes('\n');
    const words = isLine ? read(withLiteralStart(text)) : content;
    const tr = state.tr.replaceSelection(isPart ? copied : words);
    let end = to;
    tr.mapping.maps.at(-1)?.forEach((_from, _to, _start, newEnd) => {
      end = newEnd;
    });
    // Behind a list the library would go on to the next line.
    return tr.setSelection(Selection.near(tr.doc.resolve(end), -1));
  };
  const tr = isCode ? state.tr.insertText(text) : insert();
  if (!isCode) leaveCode(tr);
  const marks = joinsWords ? (state.storedMarks ?? $from.marks()) : [];
  for (const mark of marks) tr.addMark(from, tr.selection.from, mark);
  view.dispatch(tr.setStoredMarks(marksBeside(tr.selection)).scrollIntoView());
}

/** Words of one line as they are, and several lines as they are sent. */
function selectedText({ $from, $to }: Selection, { content }: Slice): string {
  const { parent } = $from;
  if (!parent.isTextblock || !$from.sameParent($to)) {
    const text = withoutLiteralStarts(textOf({ type: 'doc', content: content.toJSON() }));
    // Up to the beginning of an item nothing of it is selected.
    return $to.parentOffset === 0 ? text.replace(/\n *(?:-|\d+\.) ?$/, '\n') : text;
  }
  const hrefOf = (leaf: DocumentNode) => referenceOf(leaf).href;
  return parent.textBetween($from.parentOffset, $to.parentOffset, '\n', hrefOf);
}

/** Answers with the text for the clipboard, also of what is being cut. */
export function copy({ state }: Editor, slice: Slice): string {
  const text = selectedText(state.selection, slice);
  lastCopied = { state, text };
  return text;
}
