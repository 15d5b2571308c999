/*
 * Checks the summary texts from the calls to the finished line, so that path detection, counting,
 * category order and wording are tested together. The table covers one rule per row, and the last
 * test covers what happens with more categories than the line can hold.
 */
import { describe, expect, it } from 'vitest';
import type { ToolCall } from '../../conversation/rows/timeline-block';
import { toolCallBreakdown, toolCallSummaryIsCut, toolCallSummaryLine } from './count-tool-calls';
import { toolCall } from './tool-call-fixture';

const given = (args: object) => ({ raw_arguments_text: JSON.stringify(args) });
/**
 * The label names no real file here, so the path has to come from the shell command in the
 * arguments.
 */
const ran = (command: string) => toolCall('Read file', given({ command }));

describe('toolCallSummaryLine', () => {
  // A row holds the test name, the calls and the expected line. In "Read 13 files", one call gives
  // 12 from its summary and the other counts as 1. "3 commands" is ignored for "Check", because
  // only the word "run" lets a summary set the number of commands. If all edits failed, their
  // category still exists with a count of 0, which is worded as "no file".
  it.each<[string, ToolCall[], string]>([
    [
      'counts a file once if its path is written in different ways',
      [
        toolCall('Read src/a.ts'),
        toolCall('Read ./src/a.ts'),
        toolCall('Read src/b/../a.ts (lines 4-9)'),
        toolCall('Read README'),
      ],
      'Read 2 files',
    ],
    [
      'finds the file in the arguments and in shell commands',
      [
        toolCall('Read file', given({ file_path: 'a.ts' })),
        ran(`bash -lc "sed -n '1,20p' a.ts"`),
        ran('cd src && head -n 20 ./a.ts'),
        ran("nl -ba 'b.ts' | sed -n 1,9p"),
      ],
      'Read 2 files',
    ],
    [
      'uses the number in the summary if a call names no file',
      [toolCall('Read file', { summary: '12 files' }), toolCall('Read file')],
      'Read 13 files',
    ],
    [
      'uses the number of commands in the summary',
      [toolCall('Run all', { summary: '3 commands' })],
      'Ran 3 commands',
    ],
    [
      'ignores the number in the summary of a check',
      [toolCall('Check all', { summary: '3 commands' })],
      'Ran 1 command',
    ],
    [
      'uses the number in the summary for an edit of several files',
      [toolCall('Edit x', { ...given({ file_path: 'a', paths: ['a', 'b'] }), summary: '2 files' })],
      'Edited 2 files',
    ],
    [
      'lists agents in the order of their calls',
      [
        toolCall('x', { display_verb: 'Delegate to Codex' }),
        toolCall('x', { display_verb: 'Delegate to Claude' }),
      ],
      'Asked Codex and Claude',
    ],
    [
      'counts each edited file once, and no failed edits',
      [
        toolCall('Edit a.ts', given({ file_path: 'a.ts' })),
        toolCall('Edit a.ts', { ...given({ file_path: 'a.ts' }), status: 'failed' }),
        toolCall('Edit b.ts', { ...given({ file_path: 'b.ts' }), status: 'canceled' }),
      ],
      'Edited 1 file',
    ],
    [
      'says that no file was edited if all edits failed',
      [toolCall('Edit a.ts', { status: 'canceled' }), toolCall('Write b.ts', { status: 'failed' })],
      'Edited no file',
    ],
    [
      'uses the present tense for running edits and commands',
      ['Read a.ts', 'Edit a.ts', 'Run b'].map((words) =>
        toolCall(words, words.startsWith('Read') ? {} : { status: 'running' }),
      ),
      'Read 1 file, editing 1 file, running 1 command',
    ],
    ['returns an empty text without calls', [], ''],
  ])('%s', (_, calls, line) => {
    expect(toolCallSummaryLine(calls)).toBe(line);
  });

  it('lists only the first three categories, while toolCallBreakdown lists all of them', () => {
    // Five calls in four categories, in an order that differs from the display order. The two
    // searches add up to 2, and "Dance" matches no known verb, so it counts as a tool.
    const calls = ['Run b', 'Dance', 'Search c', 'Read a.ts', 'Search d'].map((words) =>
      toolCall(words),
    );
    expect(toolCallSummaryLine(calls)).toBe(
      'Read 1 file, searched 2 times, ran 1 command, and more',
    );
    expect(toolCallSummaryIsCut(calls)).toBe(true);
    // Unlike in the line, the labels after the first keep their capital letter.
    expect(toolCallBreakdown(calls)).toBe(
      'Read 1 file · Searched 2 times · Ran 1 command · Used 1 tool',
    );
  });
});
