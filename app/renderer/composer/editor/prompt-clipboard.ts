import type { Editor } from '@tiptap/core';
import { type Node as DocumentNode, type Schema, Slice } from '@tiptap/pm/model';
import { withoutLiteralStarts } from '../../conversation/sending/literal-lines';
import { documentOf, textOf } from './prompt-document';
import { withLineFeeds } from './prompt-markdown';
import { referenceOf } from './reference-of';

/** The lines at both ends join those that they come into. */
export function sliceOf(schema: Schema, text: string): Slice {
  const { content } = documentOf(schema, text);
  const openAt = (end: DocumentNode | null) => (end?.type.name === 'paragraph' ? 1 : 0);
  return new Slice(content, openAt(content.firstChild), openAt(content.lastChild));
}

export function paste(editor: Editor, text: string): void {
  const { state, schema, view } = editor;
  const isCode = editor.isActive('codeBlock') || editor.isActive('code');
  const tr = isCode
    ? state.tr.insertText(withLineFeeds(text))
    : state.tr.replaceSelection(sliceOf(schema, text));
  view.dispatch(tr.scrollIntoView());
}

/** Words of one line as they are, and several lines as they are sent. */
export function selectedText({ state: { selection } }: Editor, { content }: Slice): string {
  const { $from, $to } = selection;
  const { parent } = $from;
  if (!parent.isTextblock || !$from.sameParent($to)) {
    return withoutLiteralStarts(textOf({ type: 'doc', content: content.toJSON() }));
  }
  const hrefOf = (leaf: DocumentNode) => referenceOf(leaf).href;
  return parent.textBetween($from.parentOffset, $to.parentOffset, '\n', hrefOf);
}
