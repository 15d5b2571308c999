/*
 * Runs the ownership checks against real listening programs on free local ports: one in the test
 * process, one in a busy child process, and one of another user. The children report that they
 * listen before the checks begin.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { expect, it, onTestFinished } from 'vitest';
import { findFreePort } from '../../base/node/free-port';
import { connectToProgramOfCurrentUser, isProgramOnPortTrusted } from './program-owner';

it('isProgramOnPortTrusted returns true if the program on the port belongs to the current user', async () => {
  const port = await findFreePort();
  // Nothing listens yet, so the answer is null rather than false.
  expect(await isProgramOnPortTrusted(port)).toBeNull();
  const server = createServer().listen(port, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  expect(await isProgramOnPortTrusted(port)).toBe(true);
});

it('isProgramOnPortTrusted returns true for a process that the service has started, even if the process is too busy to accept connections', async () => {
  const port = await findFreePort();
  // The program listens, but is too busy to accept connections.
  const script = `require('node:net').createServer().listen(${port}, '127.0.0.1', () => {
    require('node:fs').writeSync(1, 'ready');
    for (;;);
  })`;
  const program = spawn(process.execPath, ['-e', script]);
  onTestFinished(() => void program.kill('SIGKILL'));
  const { pid, stdout } = program;
  // The script writes this synchronously, because its endless loop then blocks all further events.
  await once(stdout, 'data');
  expect(await isProgramOnPortTrusted(port, { pid })).toBe(true);
  // This function waits without a deadline. Without the process ID, it could wait forever for a
  // program that never accepts.
  (await connectToProgramOfCurrentUser(port, pid)).destroy();
});

// Only root can start a process under another user's ID.
it.runIf(process.platform === 'linux' && process.getuid?.() === 0)(
  'rejects a program of another user unless the given process has started it',
  async () => {
    // Tries a server that keeps the connection open, then one that resets it at once.
    for (const reset of ['', 'socket.resetAndDestroy()']) {
      const port = await findFreePort();
      const script = `require('node:net').createServer((socket) => { ${reset} })
        .listen(${port}, '127.0.0.1', () => console.log('ready'))`;
      // Starts in the root folder, since the other user may have no access to the current one.
      const options = { uid: 65534, gid: 65534, cwd: '/' };
      const program = spawn(process.execPath, ['-e', script], options);
      onTestFinished(() => void program.kill());
      const { pid, stdout } = program;
      await once(stdout, 'data');
      // If the program resets the connection before its owner has been determined, the result is null.
      expect(reset ? [false, null] : [false]).toContain(await isProgramOnPortTrusted(port));
      if (!reset) expect(await isProgramOnPortTrusted(port, { pid })).toBe(true);
    }
  },
);
