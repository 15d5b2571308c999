/*
 * Runs a table of prompts through the parser and compares the resulting tool calls, in order, with
 * the expected pairs of name and input. The rows cover quoted names, contents that span lines,
 * chains with "then", and commands whose backslashes and asterisks must survive unchanged. The
 * rows that expect an empty list show that prose containing a verb, or an unfinished JSON
 * argument, must not lead to a call.
 */
import { describe, expect, it } from 'vitest';
import { parseToolCallsInPrompt } from './rehearsal-instructions';

describe('parseToolCallsInPrompt', () => {
  it.each([
    ['read src/a.ts', [['read_file', { file_path: 'src/a.ts' }]]],
    ['- Please read "my notes.md"', [['read_file', { file_path: 'my notes.md' }]]],
    [
      'write a.txt: one: two\nthree\nrun cat a.txt',
      [
        ['write_file', { file_path: 'a.txt', content: 'one: two\nthree\n' }],
        ['project_shell', { command: 'cat a.txt' }],
      ],
    ],
    [
      'read a.txt, then run ls -a && pwd',
      [
        ['read_file', { file_path: 'a.txt' }],
        ['project_shell', { command: 'ls -a && pwd' }],
      ],
    ],
    [
      'edit a.ts: old => new',
      [['edit_file', { file_path: 'a.ts', old_text: 'old', new_text: 'new' }]],
    ],
    ['run ls a*b\\*c \\d', [['project_shell', { command: 'ls a*b\\*c \\d' }]]],
    ['start npm run dev', [['project_shell', { command: 'npm run dev', run_in_background: true }]]],
    [
      'use browser_open {"url": "http://localhost"}',
      [['browser_open', { url: 'http://localhost' }]],
    ],
    ['use browser_open {"url": ', []],
    ['What can you do? I read a lot.', []],
    ['I want to see this project’s app. Start its dev server as a preview.', []],
  ])('returns a tool call for each simple command in the prompt %j', (prompt, expected) => {
    // Leaves out `says`, so its wording can change without breaking these cases.
    expect(parseToolCallsInPrompt(prompt).map(({ name, input }) => [name, input])).toEqual(
      expected,
    );
  });
});
