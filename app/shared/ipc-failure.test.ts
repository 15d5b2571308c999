import { expect, it } from 'vitest';
import { failureOf } from './ipc-failure';

it.each([
  [new Error('No folder'), 'No folder'],
  [
    Object.assign(new Error("ENOSPC: no space left on device, mkdir '/p'"), { code: 'ENOSPC' }),
    'The disk is full. Free some space, then try again.',
  ],
  [
    Object.assign(new Error("EACCES: permission denied, mkdir '/p'"), {
      code: 'EACCES',
      path: '/p',
    }),
    'Vostrel has no permission for /p. Change the permissions there, then try again.',
  ],
  [null, 'It failed'],
])('says %s as %s', (error, text) => {
  expect(failureOf(error, 'It failed').error).toBe(text);
});
