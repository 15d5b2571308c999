import type { Editor } from '@tiptap/core';
import type { Selection } from '@tiptap/pm/state';
import { withoutTypedEnd } from './prompt-blocks';

/** The language of a fence that begins code; null for any other line. */
function languageBegun({ $from, empty }: Selection): string | null {
  const [, language] = /^```([a-z]*)$/.exec($from.parent.textContent) ?? [];
  if (language === undefined || !empty) return null;
  // Code that was pasted without its end has its first fence as text.
  const endsCode = /^```/m.test($from.doc.textBetween(0, $from.start(), '\n'));
  return endsCode ? null : language;
}

/** Behind a fence the code is over. */
function endCode(editor: Editor): boolean {
  const { $from, empty } = editor.state.selection;
  const { textContent, content } = $from.parent;
  const code = withoutTypedEnd(textContent);
  if (!empty || $from.parentOffset < content.size || code === textContent) return false;
  const fence = { from: $from.start() + code.length, to: $from.pos };
  return editor.chain().deleteRange(fence).exitCode().run();
}

/** What Shift+Enter does. */
export function beginLine(editor: Editor): boolean {
  const { commands, state } = editor;
  const { $from } = state.selection;
  const { parent } = $from;
  if (parent.type.spec.code) return endCode(editor) || commands.newlineInCode();
  const around = $from.node(-1)?.type.name;
  if (around === 'listItem') {
    return commands.splitListItem('listItem') || commands.liftListItem('listItem');
  }
  const language = languageBegun(state.selection);
  if (language !== null) {
    const line = { from: $from.start(), to: $from.end() };
    return editor.chain().deleteRange(line).setCodeBlock({ language }).run();
  }
  const endsQuotation = around === 'blockquote' && parent.childCount === 0;
  return endsQuotation ? commands.liftEmptyBlock() : commands.splitBlock();
}
