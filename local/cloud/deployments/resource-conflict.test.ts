/*
 * Feeds one error message per row to a new ResourceConflict, then asks whether a program on port
 * 3001 may be the cause.
 */
import { expect, it } from 'vitest';
import { ResourceConflict } from './resource-conflict';

// A message that names port 3000 rules out 3001. Without a port number, any port of the other
// program is enough, and a locked database counts regardless of ports.
it.each([
  ['Error: listen EADDRINUSE: address already in use :::3001', true],
  ['Error: Port 3001 is already in use', true],
  [
    "[Errno 98] error while attempting to bind on address ('127.0.0.1', 3001): address already in use",
    true,
  ],
  ['2026/05/01 10:00:00 listen tcp :3001: bind: address already in use', true],
  ['OSError: [Errno 98] Address already in use', true],
  ['Error: listen EADDRINUSE: address already in use 127.0.0.1:3000', false],
  ['SqliteError: database is locked', true],
  ['IO error: lock /data/db/LOCK: Resource temporarily unavailable', true],
  ['IO Error: Could not set lock on file "/data/a.duckdb": Conflicting lock is held', true],
  ['Error: Cannot find module "lock"', false],
])('for the error “%s”, a program on port 3001 may be the cause: %s', (text, mayBe) => {
  const conflict = new ResourceConflict();
  conflict.readOutput(`Starting\n${text}\n    at start\n`);
  expect(conflict.mayBeCausedByPorts([3001])).toBe(mayBe);
});
