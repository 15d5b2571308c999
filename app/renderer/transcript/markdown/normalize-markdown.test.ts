/*
 * Checks the two steps that repair the Markdown of an answer as plain text: removing a fence
 * around the whole of it, and correcting its lists, headings, code and diagrams. In both tables,
 * null as the expected value means that the text should stay as it is.
 */
import { describe, expect, it } from 'vitest';
import { normalizeMarkdown, unwrapMarkdownFence } from './normalize-markdown';

const lines = (...text: string[]) => text.join('\n');

describe('unwrapMarkdownFence', () => {
  // A fence with a language opens a level and a bare one closes a level. In the nested example,
  // the depth goes from 1 to 2 at "js", back to 1, and reaches 0 on the last line, so only the
  // outer pair is removed.
  it.each([
    ['unwraps a markdown fence around the whole text', lines('```markdown', '# Hi', '```'), '# Hi'],
    ['unwraps a fence without a language around the whole text', lines('```', 'a', '```', ''), 'a'],
    ['keeps a fence that text follows', lines('```', 'a', '```', 'b'), null],
    [
      'keeps a code block inside the unwrapped fence',
      lines('```md', 'a', '```js', 'b', '```', '```'),
      lines('a', '```js', 'b', '```'),
    ],
    [
      'unwraps a markdown fence that is not closed yet',
      lines('```markdown', '# Hi', 'th'),
      lines('# Hi', 'th'),
    ],
    ['keeps an unclosed fence without a language', lines('```', 'let a'), null],
    ['keeps a fence of a programming language', lines('```js', 'a', '```'), null],
  ])('%s', (_, text, expected) => expect(unwrapMarkdownFence(text)).toBe(expected ?? text));
});

describe('normalizeMarkdown', () => {
  // Labels, indented code and diagrams are only recognized in a text without any Markdown. The "-
  // Run" below "Next steps:" is enough to switch this off, so that label stays and only gets a
  // blank line after it.
  it.each([
    [
      'turns a label into a heading',
      lines('Next steps:', 'Run it'),
      lines('## Next steps', 'Run it'),
    ],
    [
      'keeps a label above a list',
      lines('Next steps:', '- Run'),
      lines('Next steps:', '', '- Run'),
    ],
    [
      'unifies the markers of lists',
      lines('• a', ' – b', '-   c ', '1) d', '– e'),
      lines('- a', ' - b', '- c', '1. d', '– e'),
    ],
    [
      'puts several indented lines into a code block',
      lines('So', '    a', '      b', 'x'),
      lines('So', '```', 'a', '  b', '```', 'x'),
    ],
    ['keeps a single indented line', lines('So', '    a'), null],
    [
      'puts an unmarked diagram into a code block',
      lines('flowchart LR', 'a --> b', '', 'Done'),
      lines('```mermaid', 'flowchart LR', 'a --> b', '```', '', 'Done'),
    ],
    [
      'keeps prose that begins like a diagram',
      lines('graph the sales', 'pie charts', 'graph.add(a)'),
      null,
    ],
    ['separates headings by a blank line', lines('a', '# b', 'c'), lines('a', '', '# b', 'c')],
    [
      'keeps the content of code blocks',
      lines('a', '```', '• b', '# c', '````', '- d', '- e'),
      null,
    ],
    [
      'removes a copied error message of a diagram',
      lines('a', 'Syntax error in text', 'mermaid version 11.4.0'),
      lines('a', ''),
    ],
  ])('%s', (_, text, expected) => {
    const normalized = normalizeMarkdown(text);
    // Four backticks close the block that three opened, so "- d" starts a list right after code
    // and gets a blank line before it. The replacement adds that line for this one example and
    // leaves the other unchanged texts alone.
    expect(normalized).toBe(expected ?? text.replace('````\n', '````\n\n'));
  });
});
