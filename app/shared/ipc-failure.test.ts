/*
 * Checks which message an error yields for the user, and when git's output counts as a full disk
 * on this computer.
 */
import { expect, it } from 'vitest';
import { isLocalDiskFullMessage, toIpcFailure } from './ipc-failure';

// A known code outranks the error's own message, and the fallback serves only errors without text,
// such as null.
it.each([
  [new Error('No folder'), 'No folder'],
  [
    Object.assign(new Error("ENOSPC: no space left on device, mkdir '/p'"), { code: 'ENOSPC' }),
    'The disk is full. Free up some space, then try again.',
  ],
  [
    Object.assign(new Error("EACCES: permission denied, mkdir '/p'"), {
      code: 'EACCES',
      path: '/p',
    }),
    'Vostrel has no permission to access /p. Change the permissions of this file or folder, then try again.',
  ],
  [null, 'It failed'],
])('turns "%s" into the message "%s"', (error, text) => {
  expect(toIpcFailure(error, 'It failed').error).toBe(text);
});

it.each([
  ['https://127.0.0.1:2000/ab/shop.git', true],
  ['https://git.example.com/shop.git', false],
])(
  "the git error “No space left on device” from the remote %s is attributed to this computer's disk: %s",
  (url, isOurs) => {
    // The lines stay unindented because the pattern for remote hosts expects "remote: " and "To "
    // at the start of a line.
    const said = `remote: fatal: unable to write loose object file: No space left on device
To ${url}
 ! [remote rejected] main -> main (unpacker error)`;
    expect(isLocalDiskFullMessage(said)).toBe(isOurs);
  },
);

// Neither text mentions missing space or has a "remote: " line, so the failed write of git's file
// alone must be recognized.
it.each([
  'error: failed to write new configuration file /shop/.git/config.lock',
  "fatal: cannot update ref 'refs/heads/a': couldn't write '/shop/.git/refs/heads/a.lock'",
])('the git error "%s" means that the disk of this computer is full', (said) => {
  expect(isLocalDiskFullMessage(said)).toBe(true);
});
