/*
 * Runs a real shell script whose three children print their process IDs, then checks that
 * `endProcessTree` ends them all. One child ignores TERM, one moves to its own session, and one is
 * an ordinary sleeper.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { describe, expect, it } from 'vitest';
import { endProcessTree } from './process-tree';

/** Ended processes whose parent is gone can stay listed where nobody collects them. */
function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    const stat = `/proc/${pid}/stat`;
    // A state of Z, as in `42 (sh) Z 1`, marks a zombie, which signal 0 still finds.
    return !existsSync(stat) || !/\) Z /.test(readFileSync(stat, 'utf8'));
  } catch {
    return false;
  }
}

describe('endProcessTree', () => {
  it('ends what ignores the request and what left the group', async () => {
    const script = [
      'trap "" TERM',
      'sh -c \'trap "" TERM; echo $$; while :; do sleep 0.05; done\' &',
      "setsid sh -c 'echo $$; exec sleep 60' &",
      'sleep 60 & echo $!',
      'while :; do sleep 0.05; done',
    ].join('\n');
    const leader = spawn('sh', ['-c', script], {
      detached: true,
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    const pids: number[] = [];
    for await (const chunk of leader.stdout) {
      pids.push(...String(chunk).trim().split('\n').map(Number));
      if (pids.length === 3) break;
    }
    expect(pids.map(isAlive)).toEqual([true, true, true]);

    // Listens before the processes are ended, because `once` would miss an exit that had already
    // happened.
    const exited = once(leader, 'exit');
    await endProcessTree(leader.pid ?? 0, 50);
    await exited;
    await expect.poll(() => pids.map(isAlive)).toEqual([false, false, false]);
  });
});
