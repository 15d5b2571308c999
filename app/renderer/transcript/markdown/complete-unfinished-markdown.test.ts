import { expect, it } from 'vitest';
import { completeUnfinishedMarkdown } from './complete-unfinished-markdown';

it.each([
  ['**some very important words', '**some very important words**'],
  ['Use `npm run', 'Use `npm run`'],
  ['a ~~gone', 'a ~~gone~~'],
  ['**bold and *both', '**bold and *both***'],
  // The text was cut off between the two closing asterisks, so the second one is added.
  ['**bold*', '**bold**'],
  ['**bold** and `code` here ', '**bold** and `code` here '],
  ['这是**粗体', '这是**粗体**'],
  ['先看，**注意', '先看，**注意**'],
  ['- **one\n- **two', '- **one\n- **two**'],
  [
    '2 * 3 * 4, 5*3, snake_case, src/**/*.ts and so on',
    '2 * 3 * 4, 5*3, snake_case, src/**/*.ts and so on',
  ],
  ['\\*\\*not bold', '\\*\\*not bold'],
  ['Array<str', 'Array<str'],
  ['```js\na **b', '```js\na **b'],
  // Removes the dash, because it would turn the text above it into a heading.
  ['Some words\n-', 'Some words\n'],
  ['Some words **', 'Some words '],
  ['| Way | Cost |', ''],
  ['Text\n\n| Way | Cost |\n|---|-', 'Text\n'],
  ['| Way | Cost |\n|---|---|\n| **by train', '| Way | Cost |\n|---|---|\n| **by train**'],
  ['| no | table\nText', '| no | table\nText'],
])('while text is still arriving, renders the markdown %j as %j', (text, drawn) => {
  expect(completeUnfinishedMarkdown(text)).toBe(drawn);
});
