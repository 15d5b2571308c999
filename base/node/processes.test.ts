/*
 * Checks the parsing of recorded `ps` output and then the listing of the processes that are really
 * running.
 */
import { describe, expect, it } from 'vitest';
import { listProcesses, parseProcessList } from './processes';

describe('processes', () => {
  it('parses the process list of macOS, and leaves out processes that have ended', () => {
    const recorded = [
      '    1     0     1 Ss     1:02.50 Mon Dec 21 09:14:02 2026    ',
      '  812     1   812 S+     0:00.03 Thu Dec 24 17:01:44 2026    ',
      '  813   812   812 Z      0:00.00 Thu Dec 24 17:01:45 2026    ',
      '',
    ].join('\n');
    // The minutes are folded into seconds: "1:02.50" gives 60 * 1 + 2.5 = 62.5 seconds, or 62,500
    // ms. The row with state `Z` and the empty last line yield no entry.
    expect(parseProcessList(recorded)).toEqual([
      { pid: 1, parent: 0, group: 1, started: 'Mon Dec 21 09:14:02 2026', processorMs: 62_500 },
      { pid: 812, parent: 1, group: 812, started: 'Thu Dec 24 17:01:44 2026', processorMs: 30 },
    ]);
  });

  it('lists the current process with its parent', async () => {
    const own = (await listProcesses()).find(({ pid }) => pid === process.pid);
    expect(own).toMatchObject({ parent: process.ppid, started: expect.stringMatching(/\d/) });
  });
});
