import { expect, it } from 'vitest';
import { withoutLiteralStarts } from '../../conversation/sending/literal-lines';
import { promptEditorExtensions } from './prompt-editor-extensions';
import { createPromptMarkdown } from './prompt-markdown';

const { read, write } = createPromptMarkdown(promptEditorExtensions);
const textOf = (text: string) =>
  write({ type: 'doc', content: [{ type: 'paragraph', content: [{ type: 'text', text }] }] });

it.each([
  'Two\nlines, and\n\nanother paragraph',
  'Use `Map<string, Draft>` in Map<T>, and <button class="a">Save</button> as it is',
  '<div>\n  <p>x</p>\n</div>',
  '| a | b |\n| - | - |\n| 1 | 2 |',
  '[notes]: <http://a.example/b>',
  '- [ ] one\n- [x] two',
  '- one\n  - two\n\n1. three\n2. four',
  '1. ```\n   code\n\n   more\n   ```\n2. two\n   lines\n\n   and a paragraph',
  '- ```\n  code\n  ```\n- **`bold code`**',
  'i. e. this',
  '# Title\n\n> quoted\n\n```ts\nconst a = `*b*` && "\\n";\n```',
  '**bold** and *italic* with ~~struck~~ snake_case_name, 2 * 3 * 4, *.ts and ~/a, ~/b',
  'git@github.com:owner/repo.git',
  'C:\\temp\\new and a & b',
  '&lt; in `&gt;`, **&amp;** and [&#38;](<a&amp;b.md>)',
  'see [the docs](#part) first',
  'a\n\n\n\nb',
])('keeps %j', (markdown) => {
  expect(write(read(markdown))).toBe(markdown);
});

it.each([
  ['Map<T> && x_y_z', 'Map<T> && x_y_z'],
  ['https://a.example/_b_/*c*', 'https://a.example/_b_/*c*'],
  ['__init__', '__init\\_\\_'],
  ['2**3 and 4**5', '2**3 and 4\\*\\*5'],
  ['an `odd` one', 'an \\`odd` one'],
  ['\\d+ or \\.', '\\d+ or \\\\.'],
  ['&lt; in `&gt;` and &#38; &amp;', '&lt; in \\`&gt;` and &#38; &amp;'],
])('writes the text %j as %j, which reads the same', (text, markdown) => {
  expect(textOf(text)).toBe(markdown);
  if (text.startsWith('http')) return;
  expect(read(markdown).content).toEqual([
    { type: 'paragraph', content: [{ type: 'text', text }] },
  ]);
});

it('reads a line that only looks like markup as the line that was typed', () => {
  const lines = [
    '# 1 priority',
    '>500 ms',
    '- a',
    '2) b',
    '```js',
    '---',
    '===',
    '    indented',
    '*',
  ];
  const paragraph = (text: string) => ({ type: 'paragraph', content: [{ type: 'text', text }] });
  const written = write({ type: 'doc', content: lines.map(paragraph) });
  expect(read(written).content).toEqual(lines.map(paragraph));
  expect(withoutLiteralStarts(written)).toBe(lines.join('\n\n'));

  const broken = lines.flatMap((text) => [{ type: 'hardBreak' }, { type: 'text', text }]);
  const item = { type: 'listItem', content: [paragraph('# one'), ...lines.map(paragraph)] };
  for (const block of [
    { type: 'paragraph', content: [{ type: 'text', text: 'first' }, ...broken] },
    { type: 'bulletList', content: [item] },
    { type: 'blockquote', content: lines.map(paragraph) },
  ]) {
    expect(read(write({ type: 'doc', content: [block] })).content).toEqual([block]);
  }
});

const chipIn = (markdown: string) => read(markdown).content?.[0]?.content?.[0];

it.each([
  ['[the docs](https://a.example/x)', 'the docs', '[the docs](<https://a.example/x>)'],
  ['https://a.example/x', null, '<https://a.example/x>'],
  ['<https://a.example/x>', null, '<https://a.example/x>'],
  ['[https://a.example/x](https://a.example/x)', null, '<https://a.example/x>'],
  ['[a \\] b](https://a.example/x)', 'a ] b', '[a \\] b](<https://a.example/x>)'],
  ['[src/](src/)', null, '[src/](<src/>)'],
  ['[my notes.md](<my notes.md>)', null, '[my notes.md](<my notes.md>)'],
])('reads %j as a link called %j', (markdown, label, written) => {
  expect(chipIn(markdown)).toMatchObject({ type: 'promptSmartLink', attrs: { label } });
  expect(write(read(markdown))).toBe(written);
  expect(write(read(written))).toBe(written);
});

it('keeps pictures, also one that stands alone', () => {
  expect(chipIn('![a plan](<my plan.png>)')).toMatchObject({
    type: 'promptImageReference',
    attrs: { href: 'my plan.png', label: 'a plan' },
  });
  expect(write(read('![a plan](<my plan.png>)'))).toBe('![a plan](<my plan.png>)');
  const odd = { type: 'promptImageReference', attrs: { href: 'a>b.png', label: null } };
  expect(write({ type: 'doc', content: [{ type: 'paragraph', content: [odd] }] })).toBe(
    '![](<a%3Eb.png>)',
  );
});

it('loses no code whose fence is indented', () => {
  expect(write(read('As in\n  ```\n  code\n  ```'))).toBe('As in\n\n```\ncode\n```');
});

it('writes nothing for an empty document', () => {
  expect(write({ type: 'doc', content: [{ type: 'paragraph' }] })).toBe('');
});
