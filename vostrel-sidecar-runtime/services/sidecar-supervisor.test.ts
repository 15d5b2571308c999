/*
 * Tests the supervisor with real processes, and the removal of stale sockets with real socket
 * files. Each test gets a new folder, and `supervise` writes a shell script there that plays the
 * part of the runtime. The functions for readiness and shutdown are passed in by the tests, so the
 * scripts need no protocol. Most supervisor tests compare the recorded events in order, which
 * shows both what was reported and when.
 */
import { chmod, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { isAlive } from '../../tests/find-processes';
import { SidecarSupervisor } from './sidecar-supervisor';
import { removeStaleUnixSocket } from './stale-socket';

let folder: string;
let socketPath: string;
let supervisors: SidecarSupervisor[];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'supervisor-'));
  socketPath = join(folder, 'runtime.sock');
  supervisors = [];
  vi.spyOn(console, 'info').mockImplementation(() => {});
});
// Stops the processes before deleting their folder, so that none outlives a test whose assertion
// failed. For a supervisor without a process, `stop` returns without waiting.
afterEach(async () => {
  for (const supervisor of supervisors) await supervisor.stop(async () => {});
  vi.restoreAllMocks();
  await rm(folder, { recursive: true, force: true });
});

/** Creates a supervisor for a shell script, and records the events that it emits. */
async function supervise(script: string) {
  const command = join(folder, 'program');
  await writeFile(command, `#!/bin/sh\n${script}\n`);
  await chmod(command, 0o755);
  const supervisor = new SidecarSupervisor({ command, args: [], env: { WORD: 'w' }, socketPath });
  const heard: string[] = [];
  supervisor.on('status', ({ status }) => heard.push(status));
  // The code is null if a signal ended the process. `??` keeps an exit code of 0, which `||` would
  // replace.
  supervisor.on('exit', ({ code, signal }) => heard.push(`exit ${code ?? signal}`));
  supervisor.on('sidecarLogEnd', () => heard.push('log end'));
  supervisors.push(supervisor);
  return { supervisor, heard };
}

const ready = async () => {};
/**
 * With a readiness check that never settles, only the end of the process can decide the start.
 */
const never = () => new Promise<void>(() => {});

it('SidecarSupervisor starts one process for concurrent calls, and ends it with SIGTERM if necessary', async () => {
  // The shell handles SIGTERM immediately while it is in `wait`. With `sleep` in the foreground,
  // the trap would run only after the sleep had ended.
  const { supervisor, heard } = await supervise('trap "exit 0" TERM; echo $WORD; sleep 60 & wait');
  const log = new Promise((resolve) => supervisor.on('sidecarLog', resolve));
  await Promise.all([supervisor.start(ready), supervisor.start(ready)]);
  expect(await log).toMatchObject({ stream: 'stdout', chunk: Buffer.from('w\n') });
  expect(supervisor.isReady()).toBe(true);
  const { pid } = supervisor.getStatusSnapshot();
  await supervisor.start(ready);
  expect(supervisor.getStatusSnapshot().pid).toBe(pid);
  // The failed request doesn't make `stop` fail. It waits for the grace period and then sends
  // SIGTERM.
  const ask = vi.fn(() => Promise.reject(new Error('not now')));
  await supervisor.stop(ask);
  expect(ask).toHaveBeenCalledTimes(1);
  expect(isAlive(Number(pid))).toBe(false);
  // The first "stopped" comes from the exit of the process, the second from the end of `stop`. A
  // single "starting" shows that the concurrent calls shared one start.
  expect(heard).toEqual(['starting', 'ready', 'stopped', 'exit 0', 'stopped']);
});

it('SidecarSupervisor reports the exit code and last error output of a process that ends unexpectedly', async () => {
  // Writes 5000 zeros and then " broken". The short sleep gives this output time to arrive before
  // the exit is reported.
  const { supervisor, heard } = await supervise('printf "%05000d broken" 0 >&2; sleep 0.1; exit 3');
  await expect(supervisor.start(never)).rejects.toThrow(
    /^vostrel-sidecar exited with code 3: 0+ b/,
  );
  // The text before the error output, "vostrel-sidecar exited with code 3: ", has 36 characters.
  // The 2000 kept characters are 1993 zeros and the 7 of " broken".
  expect(supervisor.getStatusSnapshot().lastError).toHaveLength(2000 + 36);
  expect(heard).toEqual(['starting', 'error', 'exit 3']);
});

it('SidecarSupervisor keeps reporting why a process could not be started, until a later start succeeds', async () => {
  const command = join(folder, 'program');
  const supervisor = new SidecarSupervisor({ command, args: [], env: {}, socketPath });
  supervisors.push(supervisor);
  const heard: unknown[] = [];
  supervisor.on('status', ({ status, lastError }) => heard.push([status, lastError]));
  await expect(supervisor.start(never)).rejects.toThrow('ENOENT');
  // Replaces the program with a symbolic link that points to itself, because `spawn` then throws immediately. For a
  // missing program, it would report the error later.
  await symlink(command, command);
  await expect(supervisor.start(never)).rejects.toThrow('ELOOP');
  // Writing to the path while it is still a link to itself would fail with ELOOP as well.
  await rm(command);
  await writeFile(command, '#!/bin/sh\nsleep 60\n', { mode: 0o755 });
  await supervisor.start(ready);
  const [missing, refused] = [`spawn ${command} ENOENT`, 'spawn ELOOP'];
  // A new start keeps the previous error while it is in progress. Only "ready" clears it.
  expect(heard).toEqual([
    ['starting', null],
    ['error', missing],
    ['starting', missing],
    ['error', refused],
    ['starting', refused],
    ['ready', null],
  ]);
});

it('SidecarSupervisor ends a process that does not become ready, and waits until it has exited', async () => {
  // The script ignores SIGTERM, so that only the SIGKILL after the grace period can end it.
  const { supervisor, heard } = await supervise('trap "" TERM; while :; do sleep 0.1; done');
  let pid: number | null = null;
  const starting = supervisor.start(async () => {
    ({ pid } = supervisor.getStatusSnapshot());
    // Gives the shell time to set its trap. Otherwise SIGTERM could already end it.
    await pause(200);
    throw new Error('late');
  });
  await expect(starting).rejects.toThrow('late');
  expect(pid).not.toBeNull();
  expect(isAlive(Number(pid))).toBe(false);
  // There is no "exit" event, because a process that is retired before it was ready only reports
  // the end of its log.
  expect(heard).toEqual(['starting', 'log end', 'error']);
});

it('SidecarSupervisor cancels a start when it is stopped', async () => {
  const { supervisor, heard } = await supervise('sleep 60');
  const starting = supervisor.start(ready);
  // The start is still checking the socket path at this point, so there is no process yet. It
  // notices the changed epoch afterwards and gives up before spawning.
  await supervisor.stop(async () => {});
  await expect(starting).rejects.toThrow('Sidecar startup was cancelled by shutdown.');
  expect(heard).toEqual(['starting', 'stopped']);
});

it('removeStaleUnixSocket deletes an unused socket, but no socket in use and no other file', async () => {
  await removeStaleUnixSocket(socketPath);
  const server = createServer();
  await new Promise<void>((resolve) => server.listen(socketPath, resolve));
  await expect(removeStaleUnixSocket(socketPath)).rejects.toThrow('already in use');
  // Simulates a socket file left behind by a killed server. A server deletes its socket file when it closes, so a
  // second hard link preserves the file.
  const { link } = await import('node:fs/promises');
  const dead = join(folder, 'dead.sock');
  await link(socketPath, dead);
  await new Promise((resolve) => server.close(resolve));
  await removeStaleUnixSocket(dead);
  // Creating a link fails with ENOENT only if its source is gone, which proves that the socket
  // file was deleted.
  await expect(link(dead, socketPath)).rejects.toThrow('ENOENT');
  await writeFile(dead, 'text');
  // The link is refused for what it is itself, because `lstat` doesn't follow it.
  await symlink(dead, socketPath);
  for (const path of [dead, socketPath]) {
    await expect(removeStaleUnixSocket(path)).rejects.toThrow('Refusing to remove non-socket');
  }
});
