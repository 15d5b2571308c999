import { describe, expect, it } from 'vitest';
import type { ToolCall } from '../../conversation/rows/timeline-block';
import { toolCallBreakdown, toolCallSummaryIsCut, toolCallSummaryLine } from './count-tool-calls';
import { toolCall } from './tool-call-fixture';

const given = (args: object) => ({ raw_arguments_text: JSON.stringify(args) });
const ran = (command: string) => toolCall('Read file', given({ command }));

describe('the line for several calls', () => {
  it.each<[string, ToolCall[], string]>([
    [
      'counts a file once, however its path is written',
      [
        toolCall('Read src/a.ts'),
        toolCall('Read ./src/a.ts'),
        toolCall('Read src/b/../a.ts (lines 4-9)'),
        toolCall('Read README'),
      ],
      'Read 2 files',
    ],
    [
      'finds the file in what was given, also to a shell',
      [
        toolCall('Read file', given({ file_path: 'a.ts' })),
        ran(`bash -lc "sed -n '1,20p' a.ts"`),
        ran('cd src && head -n 20 ./a.ts'),
        ran("nl -ba 'b.ts' | sed -n 1,9p"),
      ],
      'Read 2 files',
    ],
    [
      'takes the count of a call that names no file',
      [toolCall('Read file', { summary: '12 files' }), toolCall('Read file')],
      'Read 13 files',
    ],
    ['counts commands as told', [toolCall('Run all', { summary: '3 commands' })], 'Ran 3 commands'],
    ['but not checks', [toolCall('Check all', { summary: '3 commands' })], 'Ran 1 command'],
    [
      'counts an edit of several files by its summary',
      [toolCall('Edit x', { ...given({ file_path: 'a', paths: ['a', 'b'] }), summary: '2 files' })],
      'Edited 2 files',
    ],
    [
      'names agents in the order in which they came',
      [
        toolCall('x', { display_verb: 'Delegate to Codex' }),
        toolCall('x', { display_verb: 'Delegate to Claude' }),
      ],
      'Asked Codex and Claude',
    ],
    [
      'counts only edits that were made, and each file once',
      [
        toolCall('Edit a.ts', given({ file_path: 'a.ts' })),
        toolCall('Edit a.ts', { ...given({ file_path: 'a.ts' }), status: 'failed' }),
        toolCall('Edit b.ts', { ...given({ file_path: 'b.ts' }), status: 'canceled' }),
      ],
      'Edited 1 file',
    ],
    [
      'says so when no edit was made',
      [toolCall('Edit a.ts', { status: 'canceled' }), toolCall('Write b.ts', { status: 'failed' })],
      'Edited no file',
    ],
    [
      'says that an edit or a command is not done yet',
      ['Read a.ts', 'Edit a.ts', 'Run b'].map((words) =>
        toolCall(words, words.startsWith('Read') ? {} : { status: 'running' }),
      ),
      'Read 1 file, editing 1 file, running 1 command',
    ],
    ['is empty without calls', [], ''],
  ])('%s', (_, calls, line) => {
    expect(toolCallSummaryLine(calls)).toBe(line);
  });

  it('tells of three sorts of work, and of all when asked', () => {
    const calls = ['Run b', 'Dance', 'Search c', 'Read a.ts', 'Search d'].map((w) => toolCall(w));
    expect(toolCallSummaryLine(calls)).toBe(
      'Read 1 file, searched 2 times, ran 1 command, and more',
    );
    expect(toolCallSummaryIsCut(calls)).toBe(true);
    expect(toolCallBreakdown(calls)).toBe(
      'Read 1 file · Searched 2 times · Ran 1 command · Used 1 tool',
    );
  });
});
