/*
 * Checks which reason wins: a full disk, found in the error or the log, then a missing program,
 * then the error's own message.
 */
import { expect, it } from 'vitest';
import { DISK_FULL, describeRunFailure } from './run-failure';

// ENOSPC alone doesn't prove a full disk, because the limit for file watchers has the same code.
it.each([
  [new Error('npm install ended with exit code 1.'), 'ENOSPC: no space left on device', DISK_FULL],
  [new Error('write error: No space left on device'), '', DISK_FULL],
  [
    new Error('npm run build ended with exit code 1.'),
    'ENOSPC: System limit for number of file watchers reached',
    'npm run build ended with exit code 1.',
  ],
  [
    new Error('npm install ended with exit code 127.'),
    '$ npm install\n/bin/sh: 1: npm: not found\n',
    'npm is not installed. Install it, then publish again.',
  ],
  [new Error('No such module.'), 'Done.', 'No such module.'],
])('tells the user: %s', (error, log, text) => {
  expect(describeRunFailure(error, log)).toBe(text);
});
