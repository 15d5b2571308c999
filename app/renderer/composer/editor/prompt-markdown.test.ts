/*
 * Checks that a prompt survives the way from Markdown to the editor's document and back, and which
 * notations become blocks, chips or plain text. One converter, built with the editor's own
 * extensions, serves all tests. Written text is a draft that may contain escapes, so several tests
 * pass it through `removeMarkdownEscapes` before comparing it with what the user typed.
 */
import { expect, it } from 'vitest';
import { removeMarkdownEscapes } from '../../conversation/sending/literal-marks';
import { promptEditorExtensions } from './prompt-editor-extensions';
import { createPromptMarkdownConverter } from './prompt-markdown';
import { PASTED_TEXTS } from './sample-texts-fixture';

const { read, write } = createPromptMarkdownConverter(promptEditorExtensions);
/**
 * An empty line has an empty `content` array, because the editor's documents can't contain empty
 * text nodes.
 */
const paragraph = (text: string) => ({
  type: 'paragraph',
  content: text ? [{ type: 'text', text }] : [],
});
/**
 * Looks only at the top level: a nested list counts as part of the list around it.
 */
const typesOf = (markdown: string) => read(markdown).content?.map(({ type }) => type);

// Each plain line is a paragraph of its own, also a blank one, so the first text gives four. A
// final line feed adds an empty paragraph, as in `- one\n- two\n`.
it.each([
  ['Two\nlines, and\n\nanother', ['paragraph', 'paragraph', 'paragraph', 'paragraph']],
  ['- [ ] one\n  - two\n\n3. three\n4. four', ['bulletList', 'paragraph', 'orderedList']],
  ['1. ```\n   code\n\n   more\n   ```\n2. two\n   lines', ['orderedList']],
  ['- one\n- two\n\nText\n- three', ['bulletList', 'paragraph', 'bulletList']],
  ['- one\n\n\nText', ['bulletList', 'paragraph', 'paragraph']],
  ['> quoted\n>\n> more\n\nText', ['blockquote', 'paragraph']],
  ['```ts\nconst a = `*b*` && "\\n";\n```\nText', ['codeBlock', 'paragraph']],
  ['# Title\n\n## Part\n', ['heading', 'paragraph', 'heading', 'paragraph']],
  ['# Title\nText\n\n# Comment\nnpm ci\n# ', Array(6).fill('paragraph')],
  ['> quoted\n\n', ['blockquote', 'paragraph', 'paragraph']],
  ['- one\n- two\n', ['bulletList', 'paragraph']],
  ['````\n```\na\n```\n````\n', ['codeBlock', 'paragraph']],
])(
  'the editor converts the Markdown %j to the blocks %j and back to the same Markdown',
  (markdown, types) => {
    expect(typesOf(markdown)).toEqual(types);
    expect(removeMarkdownEscapes(write(read(markdown)))).toBe(markdown);
  },
);

it.each([
  ...Object.values(PASTED_TEXTS),
  '**bold** and *italic* with ~~struck~~, `code`, ` its blanks ` and **`bold code`**',
  '&lt; in `&gt;`, **&amp;** and [&#38;](<a&amp;b.md>)',
])('preserves %j, also when it is stored as a draft', (text) => {
  // The draft is read a second time, because its escapes must neither turn into visible text nor
  // pile up with each save.
  const draft = write(read(text));
  expect(removeMarkdownEscapes(draft)).toBe(text);
  expect(removeMarkdownEscapes(write(read(draft)))).toBe(text);
});

it.each([
  '2**3 and 4**5',
  'an `odd` one',
  '**no** *markup* ~~at~~ `all`',
  '\\d+ or \\. and \\*',
  'https://a.example/b, then http://a.example',
  '[a](b.md)',
])('restores the typed text %j from a draft as plain text, and sends it unchanged', (text) => {
  // Builds the document by hand, because `read` would turn text such as `**no**` into markup
  // before `write` could escape it.
  const typed = { type: 'doc', content: [paragraph(text)] };
  expect(removeMarkdownEscapes(write(typed))).toBe(text);
  expect(read(write(typed))).toEqual(typed);
});

it.each([
  PASTED_TEXTS['names with underscores'],
  PASTED_TEXTS['code that looks like links'],
  PASTED_TEXTS['paths with stars'],
  '2**3**4 and a*b*c',
  `&lt; **a** ${'<b> '.repeat(1000)}`,
])('recognizes no markup in %j', (text) => {
  // Strict equality with a single text node also rules out marks and a text that was split into
  // several nodes.
  expect(read(text).content).toEqual([paragraph(text)]);
});

it.each(['- old\n+ new', '> quoted\nand not', '> \n> blanks behind a sign', '```js\nno end'])(
  'parses %j as plain lines, because parsing it as markup and writing it again would change it',
  (text) => {
    expect(read(text)).toEqual({ type: 'doc', content: text.split('\n').map(paragraph) });
  },
);

it('parses text that only looks like markup as plain text', () => {
  // The appended `end` keeps the empty line inside the text. As the last line, it would follow a
  // final line feed, for which `read` adds a paragraph itself.
  const lines = ['# 1 priority', '> a', '>', '- a', '2. b', '```js', '    indented', '*', ''];
  const typed = lines.map(paragraph);
  const written = write({ type: 'doc', content: [...typed, paragraph('end')] });
  expect(read(written).content).toEqual([...typed, paragraph('end')]);
  expect(removeMarkdownEscapes(written)).toBe([...lines, 'end'].join('\n'));

  // The same lines must stay plain within a list item and a quotation, where `write` adds signs of
  // its own. The list item omits the empty last line.
  for (const block of [
    { type: 'bulletList', content: [{ type: 'listItem', content: typed.slice(0, -1) }] },
    { type: 'blockquote', content: typed },
  ]) {
    expect(read(write({ type: 'doc', content: [block] })).content).toEqual([block]);
  }
});

/**
 * Returns the first inline node of the first block, so each sample has to begin with its link or
 * image.
 */
const chipIn = (markdown: string) => read(markdown).content?.[0]?.content?.[0];

it.each([
  ['[the docs](https://a.example/x)', 'the docs', '[the docs](<https://a.example/x>)'],
  ['https://a.example/x', null, 'https://a.example/x'],
  ['https://a.example/x",', null, 'https://a.example/x",'],
  ['[a \\] b](https://a.example/x)', 'a ] b', '[a \\] b](<https://a.example/x>)'],
  ['**[the docs](https://a.example/x)**', 'the docs', '**[the docs](<https://a.example/x>)**'],
  ['***https://a.example/x** and* more', null, '***https://a.example/x** and* more'],
  ['[src/](src/)', null, '[src/](<src/>)'],
  ['[my notes.md](<my notes.md>)', null, '[my notes.md](<my notes.md>)'],
])('parses %j as a link with the label %j', (markdown, label, written) => {
  // The label is null if the name is just the address, as in `[src/](src/)`. `toMatchObject`
  // ignores other properties, such as the marks of a bold link.
  expect(chipIn(markdown)).toMatchObject({ type: 'promptSmartLink', attrs: { label } });
  expect(write(read(markdown))).toBe(written);
  // The written form must be stable: reading and writing it again changes nothing.
  expect(write(read(written))).toBe(written);
});

it('a URL is written as an explicit Markdown link if a word follows the URL without a space', () => {
  const { content = [] } = read('https://a.example/x').content?.[0] ?? {};
  const draft = (text: string) =>
    write({
      type: 'doc',
      content: [{ type: 'paragraph', content: [...content, { type: 'text', text }] }],
    });
  expect(draft('y')).toBe('[https://a.example/x](<https://a.example/x>)y');
  expect(draft('を見て')).toBe('https://a.example/xを見て');
  expect(draft('/issues, please')).toBe('https://a.example/x/issues, please');
});

it('an image in a prompt is preserved when the prompt is parsed and written as Markdown again', () => {
  expect(chipIn('![a plan](<my plan.png>)')).toMatchObject({
    type: 'promptImageReference',
    attrs: { href: 'my plan.png', label: 'a plan' },
  });
  expect(write(read('![a plan](<my plan.png>)'))).toBe('![a plan](<my plan.png>)');
  // A `>` in the address would close the angle brackets too early, so it is written as `%3E`. A
  // missing label leaves the square brackets empty.
  const odd = { type: 'promptImageReference', attrs: { href: 'a>b.png', label: null } };
  expect(write({ type: 'doc', content: [{ type: 'paragraph', content: [odd] }] })).toBe(
    '![](<a%3Eb.png>)',
  );
});

it('writes an empty document as an empty string', () => {
  expect(write({ type: 'doc', content: [{ type: 'paragraph' }] })).toBe('');
});
