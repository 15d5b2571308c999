import type { Editor } from '@tiptap/core';
import type { Selection } from '@tiptap/pm/state';
import { removeRedundantCodeFence } from './prompt-blocks';

/** Returns the language of the opening code fence at the cursor. Returns null if the line is anything else. */
function getOpeningFenceLanguage({ $from, empty }: Selection): string | null {
  const [, language] = /^```([a-z]*)$/.exec($from.parent.textContent) ?? [];
  if (language === undefined || !empty) return null;
  // Whether a code block was opened by a fence above this line. If so, this line is its closing fence, and doesn't
  // begin a new block.
  const endsCode = /^```/m.test($from.doc.textBetween(0, $from.start(), '\n'));
  return endsCode ? null : language;
}

/** Leaves a code block if the user has typed a closing fence at its end. Returns false otherwise. */
function leaveCodeBlock(editor: Editor): boolean {
  const { $from, empty } = editor.state.selection;
  const { textContent, content } = $from.parent;
  const code = removeRedundantCodeFence(textContent);
  if (!empty || $from.parentOffset < content.size || code === textContent) return false;
  const fence = { from: $from.start() + code.length, to: $from.pos };
  return editor.chain().deleteRange(fence).exitCode().run();
}

/**
 * Starts a new line when Shift+Enter is pressed. Depending on the line, this adds a list item, or begins or ends a
 * block.
 */
export function startNewLine(editor: Editor): boolean {
  const { commands, state } = editor;
  const { $from } = state.selection;
  const { parent } = $from;
  if (parent.type.spec.code) return leaveCodeBlock(editor) || commands.newlineInCode();
  const parentType = $from.node(-1)?.type.name;
  if (parentType === 'listItem') {
    return commands.splitListItem('listItem') || commands.liftListItem('listItem');
  }
  const language = getOpeningFenceLanguage(state.selection);
  if (language !== null) {
    const line = { from: $from.start(), to: $from.end() };
    return editor.chain().deleteRange(line).setCodeBlock({ language }).run();
  }
  const endsQuotation = parentType === 'blockquote' && parent.childCount === 0;
  return endsQuotation ? commands.liftEmptyBlock() : commands.splitBlock();
}
