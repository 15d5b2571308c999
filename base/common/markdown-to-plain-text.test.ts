import { expect, it } from 'vitest';
import { markdownToPlainText } from './markdown-to-plain-text';

it.each([
  ['# A **bold *and* struck** ~~title~~', 'A bold and struck title'],
  ['> - `a * b` and ``c`d``', 'a * b and c`d'],
  [
    'see [the \\[id\\] page](<app/[id]/page (1).tsx>) and ![a plan](b.png)',
    'see the [id] page and a plan',
  ],
  ['see [**all** of `a.ts`](a.ts)', 'see all of a.ts'],
  ['*so **very** slow*, see <https://a.example/_b_>', 'so very slow, see https://a.example/_b_'],
  ['```ts\ncode\n```', '\ncode\n'],
])('converts the markdown %j to the plain text %j', (markdown, words) => {
  expect(markdownToPlainText(markdown)).toBe(words);
});

it.each([
  'SELECT *, count(*) FROM a',
  'src/*.ts, test/**/*.ts and 2*3*4',
  '__init__.py, snake_case and _id_',
  'C:\\Users\\_ada and \\d+\\.\\d+',
  '+  return a;\n-  return b;',
  '* {\n  margin: 0;\n}',
  '>500 ms, --help and #123',
  'handlers[type](event), [key](value) and list![0](a/b)',
])('leaves %j unchanged, because it contains no markdown', (text) => {
  expect(markdownToPlainText(text)).toBe(text);
});
