import { expect, it } from 'vitest';
import { DISK_FULL, describeRunFailure, namedError } from './run-failure';

it.each([
  [
    `> Build error occurred
     Error: Expected closing tag for <h1>
         at printBuildErrors (/app/node_modules/next/print-build-errors.js:134:15)
     [ELIFECYCLE] Command failed with exit code 1.`,
    'Error: Expected closing tag for <h1>',
  ],
  [
    `src/main.ts(3,1): error TS2304: Cannot find name 'x'.
     npm error Lifecycle script failed`,
    "src/main.ts(3,1): error TS2304: Cannot find name 'x'.",
  ],
  [
    `Error: next/font: error:
     Failed to fetch Geist from Google Fonts.
     If you are offline, self-host the font.`,
    'Error: next/font: error: Failed to fetch Geist from Google Fonts.',
  ],
  ['Nothing to say.', null],
])('finds in what a build printed why it failed', (output, reason) => {
  expect(namedError(output)).toBe(reason);
});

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
