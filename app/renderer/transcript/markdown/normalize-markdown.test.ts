import { describe, expect, it } from 'vitest';
import { normalizeMarkdown, unwrapMarkdownFence } from './normalize-markdown';

const lines = (...text: string[]) => text.join('\n');

describe('a text in one fence', () => {
  it.each([
    ['is markdown', lines('```markdown', '# Hi', '```'), '# Hi'],
    ['also without a language', lines('```', 'a', '```', ''), 'a'],
    ['is code when text follows', lines('```', 'a', '```', 'b'), null],
    [
      'may hold code',
      lines('```md', 'a', '```js', 'b', '```', '```'),
      lines('a', '```js', 'b', '```'),
    ],
    ['still arrives', lines('```markdown', '# Hi', 'th'), lines('# Hi', 'th')],
    ['may become code', lines('```', 'let a'), null],
    ['of a language is code', lines('```js', 'a', '```'), null],
  ])('%s', (_, text, expected) => expect(unwrapMarkdownFence(text)).toBe(expected ?? text));
});

describe('loose markdown', () => {
  it.each([
    ['labels', lines('Next steps:', 'Run it'), lines('## Next steps', 'Run it')],
    ['labels beside a list', lines('Next steps:', '- Run'), lines('Next steps:', '', '- Run')],
    [
      'bullets',
      lines('• a', ' – b', '-   c ', '1) d', '– e'),
      lines('- a', ' - b', '- c', '1. d', '– e'),
    ],
    ['code', lines('So', '    a', '      b', 'x'), lines('So', '```', 'a', '  b', '```', 'x')],
    ['one indented line', lines('So', '    a'), null],
    [
      'a diagram',
      lines('flowchart LR', 'a --> b', '', 'Done'),
      lines('```mermaid', 'flowchart LR', 'a --> b', '```', '', 'Done'),
    ],
    [
      'words that also begin a diagram',
      lines('graph the sales', 'pie charts', 'graph.add(a)'),
      null,
    ],
    ['headings', lines('a', '# b', 'c'), lines('a', '', '# b', 'c')],
    ['code as it is', lines('a', '```', '• b', '# c', '````', '- d', '- e'), null],
    [
      'a copied error',
      lines('a', 'Syntax error in text', 'mermaid version 11.4.0'),
      lines('a', ''),
    ],
  ])('%s', (_, text, expected) => {
    const mended = normalizeMarkdown(text);
    // What follows the longer fence is a list, which gets its blank line.
    expect(mended).toBe(expected ?? text.replace('````\n', '````\n\n'));
  });
});
