/*
 * Starts a shell whose descendants print their process IDs, ends them through `endProcessTree`,
 * and checks that none is left alive.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { describe, expect, it } from 'vitest';
import { eventually } from '../../tests/eventually';
import { isAlive } from '../../tests/find-processes';
import { endProcessTree } from './process-tree';

describe('endProcessTree', () => {
  it('ends processes that ignore SIGTERM, and also a process that has left its process group and parent', async () => {
    // The third line's subshell exits at once, so its `setsid` process has neither a parent nor a
    // group in the tree. Only the inherited variable `OWNER` still links it to the leader.
    const script = [
      'trap "" TERM',
      'sh -c \'trap "" TERM; echo $$; while :; do sleep 0.05; done\' &',
      "(setsid sh -c 'echo $$; exec sleep 60' &)",
      'sleep 60 & echo $!',
      'while :; do sleep 0.05; done',
    ].join('\n');
    const leader = spawn('sh', ['-c', script], {
      detached: true,
      env: { ...process.env, OWNER: 'this test' },
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    const pids: number[] = [];
    for await (const chunk of leader.stdout) {
      pids.push(...String(chunk).trim().split('\n').map(Number));
      if (pids.length === 3) break;
    }
    expect(pids.map(isAlive)).toEqual([true, true, true]);

    // Listens before the processes are ended, because an `exit` event emitted during the next call
    // would otherwise be missed and the wait would never finish.
    const exited = once(leader, 'exit');
    await endProcessTree(leader.pid ?? 0, 'OWNER=this test', 50);
    await exited;
    await eventually(() => expect(pids.map(isAlive)).toEqual([false, false, false]));
  });
});
