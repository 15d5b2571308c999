/*
 * Checks copying, cutting and pasting with drafts written as markdown, in which "|" marks the
 * cursor or the ends of the selection. A test sets the draft, pastes into it, and compares the
 * markdown that comes out, with a bar at the final cursor. All tests share one editor, so each
 * replaces the whole draft first.
 */
import { Editor } from '@tiptap/core';
import { afterAll, expect, it } from 'vitest';
import { removeMarkdownEscapes } from '../../conversation/sending/literal-marks';
import { copy, pasteIntoPrompt } from './prompt-clipboard';
import { documentToMarkdown, markdownToDocument } from './prompt-document';
import { promptEditorExtensions } from './prompt-editor-extensions';

const editor = new Editor({ extensions: promptEditorExtensions, injectCSS: false });
afterAll(() => editor.destroy());

/** Sets the draft and selection. Each "|" marks an end of the selection. */
function open(draft: string): void {
  const { doc, tr } = editor.state;
  editor.view.dispatch(
    tr.replaceWith(0, doc.content.size, markdownToDocument(editor.schema, draft).content),
  );
  const ends: number[] = [];
  editor.state.doc.descendants(({ text = '' }, place) => {
    // Subtracts the bars found so far, because they are deleted before this one and shift it to
    // the left. In "- o|ne\n- tw|o", the bars are at 4 and 13, so `ends` becomes 4 and 12.
    for (const { index } of text.matchAll(/\|/g)) ends.push(place + index - ends.length);
  });
  for (const end of ends) editor.commands.deleteRange({ from: end, to: end + 1 });
  const [from = 0, to = from] = ends;
  editor.commands.setTextSelection({ from, to });
}

/**
 * Returns the draft with a bar at the cursor. The bar is really inserted into the document, so
 * call this last in a test.
 */
function written(): string {
  editor.view.dispatch(editor.state.tr.insertText('|'));
  return removeMarkdownEscapes(documentToMarkdown(editor.getJSON()));
}

// These pastes pass no copied content, so only the text decides the result. In the third row, the
// list starting at 1 is accepted at the empty item 2: its items replace that item and become 2 and
// 3.
it.each([
  ['| ist Abgabe', '24. Dezember', '24. Dezember| ist Abgabe'],
  ['1. Heute\n2. |', '24. Dezember', '1. Heute\n2. 24. Dezember|'],
  ['1. one\n2. |', '1. two\n2. three', '1. one\n2. two\n3. three|'],
  ['- |', '24. Dezember', '- 24. Dezember|'],
  ['- |', '> one\n> two\n\nthree', '> one\n> two\n\nthree|'],
  ['- one|', '- two\n- three', '- one\n- two\n- three|'],
  ['These: |\nWhy?', '1. one\n2. two', 'These: 1. one\n2. two|\n\nWhy?'],
  ['See: |', '# Plan\n\n- one\n- two', 'See: # Plan\n\n- one\n- two|'],
  ['See: |', '> one\n> two\n\nthree', 'See: > one\n> two\n\nthree|'],
  ['See: |', '```\nnpm ci\n```', 'See: \n```\nnpm ci\n```\n|'],
  ['|Why?', '- one\n', '- one\n\n|Why?'],
])('in the draft %j, pasting the text %j results in %j', (draft, pasted, result) => {
  open(draft);
  pasteIntoPrompt(editor, pasted);
  expect(written()).toBe(result);
});

it.each([
  '- o|ne\n- tw|o\n\nBoth',
  '- |one\n- tw|o',
  '- o|ne\n- two|\n- three',
  '- one|\n- |two',
  '1. |one|\n2. two',
  '> o|ne\n> tw|o',
  '# Ti|tle\n\nTe|xt',
  '```\nnpm |ci\n```\nWh|y?',
  'Wh|y?\n```\nnpm |ci\n```\nHow?',
])(
  'cutting the selected text in %j and pasting it at the same place restores the original prompt',
  (draft) => {
    open(draft);
    const copied = editor.state.selection.content();
    // Must run before the selection is deleted, because `copy` remembers the state that the paste
    // restores.
    const text = copy(editor, copied);
    editor.commands.deleteSelection();
    pasteIntoPrompt(editor, text, copied);
    // Removes only the first bar. The second remains, as the cursor must end up where the
    // selection ended.
    expect(written()).toBe(draft.replace('|', ''));
  },
);

it.each([
  ['```\n|npm ci\nnpm test|\n```', '```\nnpm ci\nnpm test\n```'],
  ['Ru|n\n```\nnpm ci|\n```', 'n\n```\nnpm ci\n```'],
])(
  'code copied from the prompt %j and pasted twice in a row stays in two separate code blocks',
  (draft, code) => {
    open(draft);
    const copied = editor.state.selection.content();
    const text = copy(editor, copied);
    open('|');
    pasteIntoPrompt(editor, text, copied);
    pasteIntoPrompt(editor, text, copied);
    expect(written()).toBe(`${code}\n${code}\n|`);
  },
);

it('creates two code blocks when the draft is a single code block that is copied and pasted twice', () => {
  // `open` finds bars only within text, so it can't select the block as a whole. The first paste
  // replaces the selected draft, and the second adds another block below.
  const code = { type: 'codeBlock', content: [{ type: 'text', text: 'npm ci' }] };
  editor.commands.setContent({ type: 'doc', content: [code] });
  editor.commands.selectAll();
  const copied = editor.state.selection.content();
  const text = copy(editor, copied);
  pasteIntoPrompt(editor, text, copied);
  pasteIntoPrompt(editor, text, copied);
  expect(written()).toBe('```\nnpm ci\n```\n```\nnpm ci\n```\n|');
});

it('text that was cut from a list is still a list after it was pasted at another place', () => {
  open('- |one\n- tw|o\n\nBoth');
  const copied = editor.state.selection.content();
  const text = copy(editor, copied);
  editor.commands.deleteSelection();
  // The end of the last paragraph, "Both". With the cursor moved away from the cut, the paste
  // can't simply restore the former draft.
  editor.commands.setTextSelection(editor.state.doc.content.size - 1);
  pasteIntoPrompt(editor, text, copied);
  expect(written()).toBe('- o\n\nBoth\n- one\n- tw|');
});
