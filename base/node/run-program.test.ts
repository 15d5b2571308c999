/*
 * Runs real programs, mostly shell scripts, and checks the results of `runProgram`. Failures
 * arrive in the result and not as exceptions, so the tests compare `failure` and `reason`. The
 * tests begin only once the launcher is ready, so programs go through it unless a test passes a
 * guard, which makes this process start the program directly.
 */
import { spawn } from 'node:child_process';
import { beforeAll, expect, it, vi } from 'vitest';
import { isAlive } from '../../tests/find-processes';
import { CommandGuard } from './command-guard';
import { getProgramLauncherIfReady } from './program-launcher';
import { type RunOptions, runProgram } from './run-program';

const shell = (script: string, options?: RunOptions) =>
  runProgram('/bin/sh', ['-c', script], options);

// Waits until the launcher process is ready. Until then, programs would be started directly from this process.
beforeAll(() => vi.waitUntil(getProgramLauncherIfReady));

it('runProgram returns the exit status and the output, whether or not the program reads its input', async () => {
  expect(await shell('cat; echo broken >&2; exit 3', { input: 'in' })).toEqual({
    code: 3,
    stdout: Buffer.from('in'),
    stderr: 'broken\n',
    failure: null,
    reason: null,
  });
  // The input is larger than a pipe usually holds, so it can't be written completely before the
  // program exits. The resulting write error must not turn the exit status 0 into a failure.
  expect(await shell('exit 0', { input: 'x'.repeat(1_000_000) })).toMatchObject({ code: 0 });
});

it('runProgram removes CLICOLOR_FORCE from the environment, so that programs print no colors', async () => {
  vi.stubEnv('CLICOLOR_FORCE', '1');
  const { stdout } = await shell('echo [$CLICOLOR_FORCE]').finally(() => vi.unstubAllEnvs());
  expect(stdout.toString()).toBe('[]\n');
});

// For a program that was ended, `reason` is the signal that stopped it: SIGKILL follows only if
// SIGTERM has no effect within 500 ms. In the password case, the words after the inner script are
// only its arguments, but they make the command line look like a signing program. The `:` after
// `sleep` keeps the shell from replacing itself with `sleep`, which would lose them.
it.each<[name: string, run: () => ReturnType<typeof runProgram>, failure: string, reason: unknown]>(
  [
    ['is missing', () => runProgram('no-such-program', []), 'not-started', 'ENOENT'],
    ['has an invalid name', () => runProgram('a\0b', []), 'not-started', 'ERR_INVALID_ARG_VALUE'],
    ['takes too long', () => shell('sleep 60', { timeoutMs: 50 }), 'timed-out', 'SIGTERM'],
    ['stops printing', () => shell('echo; sleep 60', { quietMs: 50 }), 'fell-silent', 'SIGTERM'],
    [
      "waits too long for the user's password",
      () => shell("sh -c 'sleep 60; :' gpg -bsau key", { answerMs: 500 }),
      'unanswered',
      expect.stringMatching(/^sh \(process \d+\)$/),
    ],
    [
      'prints too much and ignores SIGTERM',
      () => shell('trap "" TERM; echo; while :; do :; done', { maxOutputBytes: 0 }),
      'too-much-output',
      'SIGKILL',
    ],
    [
      'is canceled while it is running',
      () => shell('sleep 60', { signal: AbortSignal.timeout(50) }),
      'cancelled',
      'SIGTERM',
    ],
    [
      'is canceled before it starts',
      () => shell('exit 0', { signal: AbortSignal.abort() }),
      'cancelled',
      null,
    ],
    ['crashes', () => shell('kill -SEGV $$'), 'killed', 'SIGSEGV'],
  ],
)(
  'runProgram returns a failure and its reason for a program that %s',
  async (_name, run, failure, reason) => {
    expect(await run()).toMatchObject({ code: null, failure, reason });
  },
);

it('if a program prints too much, runProgram ends it and its child processes, and returns the beginning of the output', async () => {
  const result = await shell('sleep 60 & echo $!; yes', { maxOutputBytes: 10_000 });
  expect(result).toMatchObject({ failure: 'too-much-output', code: null });
  expect(result.stdout).toHaveLength(10_000);
  // The first line is the process ID of the background `sleep`, printed by `echo $!`. It survives
  // the limit because the beginning of the output is kept.
  const [started] = result.stdout.toString().split('\n');
  await expect.poll(() => isAlive(Number(started))).toBe(false);
});

it("runProgram doesn't end a slow program as long as it keeps printing", async () => {
  // Six parts take about 3 seconds, longer than the 2.5 seconds of permitted silence. The program
  // can only finish if its output restarts that timer.
  const slow = 'for part in 1 2 3 4 5 6; do echo $part; sleep 0.5; done';
  expect(await shell(slow, { quietMs: 2500 })).toMatchObject({ code: 0 });
});

it('runProgram returns when the program has ended, even if it leaves a background process running', async () => {
  const result = await shell('sleep 60 & echo $$');
  expect(result.code).toBe(0);
  // `$$` is the process ID of the shell and also the ID of its process group, so the negative
  // number reaches the `sleep` that is still running.
  process.kill(-Number(result.stdout.toString()), 'SIGKILL');
});

it('runProgram returns the complete output of a program that ends while the event loop is blocked', async () => {
  // Nothing changes the shared value, so the wait lasts for the full time and stops the whole
  // thread, which a timer wouldn't do.
  const blockThread = (ms: number) =>
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
  spawn('echo', ['first']).stdout.once('data', () => blockThread(1500));
  const second = shell('sleep 0.7; echo written', { guard: new CommandGuard() });
  // 400 ms is longer than the 250 ms for which `runProgram` waits after an exit, so that timer can
  // be due before the output has been read.
  spawn('true').once('exit', () => blockThread(400));
  blockThread(400);
  expect((await second).stdout.toString()).toBe('written\n');
});
