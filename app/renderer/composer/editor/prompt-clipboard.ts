import type { Editor } from '@tiptap/core';
import { type Node as DocumentNode, type Fragment, type Schema, Slice } from '@tiptap/pm/model';
import { type EditorState, Selection, type Transaction } from '@tiptap/pm/state';
import {
  escapeMarkdownLineStart,
  removeMarkdownEscapes,
} from '../../conversation/sending/literal-marks';
import { getLinkOrImage } from './link-references';
import { getMarksSharedByBothSidesOfCursor } from './mark-edges';
import { documentToMarkdown, markdownToDocument } from './prompt-document';
import { normalizeLineBreaks } from './prompt-markdown';

/** Creates the editor content to paste, so that its first and last paragraphs merge with the text around the cursor. */
function createMergingSlice(content: Fragment): Slice {
  const openAt = (end: DocumentNode | null) => (end?.type.name === 'paragraph' ? 1 : 0);
  return new Slice(content, openAt(content.firstChild), openAt(content.lastChild));
}

function continuesNumbering({ content }: Slice, { $from }: Selection): boolean {
  const number = $from.node(-2)?.attrs.start + $from.index(-2) + ($from.parentOffset > 0 ? 1 : 0);
  return [undefined, 1, number].includes(content.firstChild?.attrs.start);
}

/**
 * Adds the items of a pasted list to a list of the same type at the cursor. Returns null if there is no such list, or
 * if the pasted content is more than a list.
 */
function insertItems({ selection, tr }: EditorState, { content }: Slice): Transaction | null {
  const { $from, empty } = selection;
  const { parent, parentOffset } = $from;
  const [list, secondBlock, ...otherBlocks] = content.content;
  const isOnlyList = !secondBlock || (secondBlock.textContent === '' && otherBlocks.length === 0);
  const isAtEdge = empty && (parentOffset === 0 || parentOffset === parent.content.size);
  const currentItem = $from.node(-1);
  const currentList = $from.node(-2);
  // Whether the cursor is in a list of the same type as the pasted list, and in the first paragraph of an item. The
  // pasted items are inserted before or after this whole item, so they would be misplaced if the cursor were in a later
  // paragraph.
  const isInSameList = currentList?.type === list?.type && $from.index(-1) === 0;
  if (!list || !isOnlyList || !isAtEdge || !isInSameList) return null;

  const itemEnd = $from.after(-1);
  const isItemEmpty = currentItem.childCount === 1 && parent.childCount === 0;
  const insertAt = parentOffset > 0 ? itemEnd : $from.before(-1);
  tr.replaceWith(insertAt, isItemEmpty ? itemEnd : insertAt, list.content);
  return tr.setSelection(Selection.near(tr.doc.resolve(insertAt + list.content.size), -1));
}

/** Returns the inline content of a slice: its text with marks and links, but without the surrounding blocks. */
function getInlineContent({ content }: Slice): Slice {
  const { childCount, firstChild } = content;
  const isWithin = childCount === 1 && firstChild && !firstChild.isInline;
  return isWithin
    ? getInlineContent(new Slice(firstChild.content, 0, 0))
    : new Slice(content, 0, 0);
}

/**
 * Returns whether the content was copied from the same kinds of blocks as those at the cursor. For example, this is
 * true if the text was copied from a bulleted list and the cursor is also in one.
 */
function hasSameParents({ content, openStart }: Slice, { $from }: Selection): boolean {
  let node = content.firstChild;
  for (let depth = $from.depth - openStart + 1; depth <= $from.depth; depth++) {
    if (depth < 1 || node?.type !== $from.node(depth).type) return false;
    node = node.firstChild;
  }
  return openStart > 0;
}

const hasWholeBlocks = ({ content, openStart }: Slice) =>
  openStart === 0 && !content.firstChild?.isInline;

/** The editor's state when text was last copied or cut, and the copied text. */
let lastCopied: { state: EditorState; text: string } | null = null;

/**
 * If the user cuts text and pastes it back in the same place, restores the draft as it was before. A normal paste could
 * change lists, because the clipboard doesn't record whether list items were cut as a whole.
 */
function restoreCut({ doc, selection, tr }: EditorState, text: string): Transaction | null {
  if (!lastCopied || lastCopied.text !== text) return null;
  const { state: former } = lastCopied;
  const stateAfterCut = former.tr.deleteSelection();
  if (!stateAfterCut.doc.eq(doc) || !stateAfterCut.selection.eq(selection)) return null;
  tr.replaceWith(0, doc.content.size, former.doc.content);
  return tr.setSelection(Selection.near(tr.doc.resolve(former.selection.to), -1));
}

/** Moves the cursor below a code block that was just pasted, and adds an empty line there if necessary. */
function moveBelowCodeBlock(tr: Transaction): void {
  const { $from } = tr.selection;
  const { parent, parentOffset } = $from;
  if (!parent.type.spec.code || parentOffset < parent.content.size) return;
  const behind = $from.after();
  const line = parent.type.schema.nodes.paragraph;
  if (line && tr.doc.resolve(behind).nodeAfter?.type !== line) tr.insert(behind, line.create());
  tr.setSelection(Selection.near(tr.doc.resolve(behind + 1)));
}

interface PastedContent {
  text: string;
  copiedContent: Slice | null;
  /** Whether the text continues the line at the cursor. Otherwise, it starts on a new line. */
  joinsLine: boolean;
}

const isInListItem = ({ $from }: Selection) => $from.node(-1)?.type.name === 'listItem';

const parseMarkdown = (schema: Schema, markdown: string) =>
  createMergingSlice(markdownToDocument(schema, markdown).content);

/**
 * Normalizes pasted text, and determines whether it is inserted into the line at the cursor or becomes lines of its
 * own.
 */
function describePastedText(
  { $from, $to }: Selection,
  pastedText: string,
  copiedContent: Slice | null,
): PastedContent {
  const text = normalizeLineBreaks(pastedText);
  const isAfterText = $from.parentOffset > 0;
  const isBeforeText = $to.parentOffset < $to.parent.content.size;
  const hasOneLine = /^[^\n]*\n*$/.test(text);
  const joinsTextBefore = isAfterText && hasOneLine;
  // If the pasted text contains a line break, it doesn't join the text after the cursor.
  const joinsTextAfter = isBeforeText && !copiedContent && !text.includes('\n');
  const joinsLine = joinsTextBefore || joinsTextAfter;
  // If the text may be a copied spreadsheet cell, remove the line break that spreadsheets add to it.
  const mayBeCell = joinsLine && !copiedContent && !$from.parent.type.spec.code;
  return { text: mayBeCell ? text.replace(/\n+$/, '') : text, copiedContent, joinsLine };
}

/** Converts pasted text to the content to insert: blocks, or formatted text if the pasted text contains no blocks. */
function createPastedSlice(
  { schema, selection }: EditorState,
  { text, copiedContent, joinsLine }: PastedContent,
): Slice {
  if (copiedContent) {
    if (!hasWholeBlocks(copiedContent) && !text.includes('\n')) {
      return getInlineContent(copiedContent);
    }
    // Whether the copied selection begins or ends inside a list or quote, so that only a part of it was copied.
    const hasPartOfList = copiedContent.openStart > 1 || copiedContent.openEnd > 1;
    const mustFitIntoLine = joinsLine && hasWholeBlocks(copiedContent);
    if (!hasPartOfList && !mustFitIntoLine) return createMergingSlice(copiedContent.content);
  }
  const isAtBlockStart = selection.$from.parentOffset === 0 || isInListItem(selection);
  const mayBeginBlock = !joinsLine && (copiedContent !== null || isAtBlockStart);
  // Parses the copied text instead of using `copiedContent`, which may lack the list markers if the user copied only
  // part of a list.
  return parseMarkdown(schema, mayBeginBlock ? text : escapeMarkdownLineStart(text));
}

/** Returns the end of the text that a transaction's last step has inserted, or null if it has inserted none. */
function getInsertedEnd({ mapping }: Transaction): number | null {
  let end: number | null = null;
  mapping.maps.at(-1)?.forEach((_oldStart, _oldEnd, _newStart, newEnd) => {
    end = newEnd;
  });
  return end;
}

/**
 * Replaces the selection with pasted content. If the content is a list, and the cursor is in a list of the same type,
 * adds its items to that list.
 */
function insertPastedContent(state: EditorState, pasted: PastedContent): Transaction {
  const { selection, schema } = state;
  const { text, copiedContent } = pasted;
  let slice = createPastedSlice(state, pasted);
  if (copiedContent || continuesNumbering(slice, selection)) {
    const transaction = insertItems(state, slice);
    if (transaction) return transaction;
  }
  if (copiedContent && hasSameParents(copiedContent, selection)) {
    // The copied content fits without changes, because it comes from the same kind of block, such as a list item.
    slice = copiedContent;
  } else if (!copiedContent && isInListItem(selection) && !text.trimEnd().includes('\n')) {
    // Pastes a line such as "# Title" as plain text, because a heading would replace the list item at the cursor.
    slice = parseMarkdown(schema, escapeMarkdownLineStart(text));
  }

  const transaction = state.tr.replaceSelection(slice);
  const end = transaction.doc.resolve(getInsertedEnd(transaction) ?? selection.to);
  // Places the cursor at the end of the pasted text. The library would move it to the line below a pasted list.
  return transaction.setSelection(Selection.near(end, -1));
}

/**
 * Replaces the selection with pasted content. If the selection is within code, the content is inserted as plain text.
 */
function createPasteTransaction(editor: Editor, pasted: PastedContent): Transaction {
  const { state } = editor;
  const { $from, from } = state.selection;
  // Whether the text is pasted into code. This isn't the case if the whole document is selected, because the pasted
  // text then replaces all code blocks.
  const isInCode =
    $from.parent.isTextblock && (editor.isActive('codeBlock') || editor.isActive('code'));
  const transaction = isInCode
    ? state.tr.insertText(pasted.text)
    : insertPastedContent(state, pasted);
  if (!isInCode) moveBelowCodeBlock(transaction);
  // Text that is pasted into a line gets the formatting at the cursor, such as bold.
  const marks = pasted.joinsLine ? (state.storedMarks ?? $from.marks()) : [];
  for (const mark of marks) transaction.addMark(from, transaction.selection.from, mark);
  return transaction;
}

/** Pastes text into a prompt. `copiedContent` is the original content if the text was copied from a prompt. */
export function pasteIntoPrompt(
  editor: Editor,
  pastedText: string,
  copiedContent: Slice | null = null,
): void {
  const { state, view } = editor;
  const pasted = describePastedText(state.selection, pastedText, copiedContent);
  const restored = copiedContent && restoreCut(state, normalizeLineBreaks(pastedText));
  const transaction = restored ?? createPasteTransaction(editor, pasted);
  const marks = getMarksSharedByBothSidesOfCursor(transaction.selection);
  view.dispatch(transaction.setStoredMarks(marks).scrollIntoView());
}

/** Returns the selected text for the clipboard: plain text from a single line, and markdown from several lines. */
function selectedText({ $from, $to }: Selection, { content }: Slice): string {
  const { parent } = $from;
  if (!parent.isTextblock || !$from.sameParent($to)) {
    const text = removeMarkdownEscapes(
      documentToMarkdown({ type: 'doc', content: content.toJSON() }),
    );
    // If the selection ends directly after the marker of a list item, such as "- ", removes this marker from the text.
    return $to.parentOffset === 0 ? text.replace(/\n *(?:-|\d+\.) ?$/, '\n') : text;
  }
  const hrefOf = (leaf: DocumentNode) => getLinkOrImage(leaf).href;
  return parent.textBetween($from.parentOffset, $to.parentOffset, '\n', hrefOf);
}

/**
 * Returns the text for the clipboard. Also remembers the editor's state, so that cut text can be pasted back without
 * changes.
 */
export function copy({ state }: Editor, slice: Slice): string {
  const text = selectedText(state.selection, slice);
  lastCopied = { state, text };
  return text;
}
