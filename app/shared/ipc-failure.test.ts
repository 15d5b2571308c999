import { expect, it } from 'vitest';
import { failureOf } from './ipc-failure';

it.each([
  [new Error('No folder'), 'No folder'],
  [
    Object.assign(new Error("ENOSPC: no space left on device, mkdir '/p'"), { code: 'ENOSPC' }),
    'The disk is full. Free some space, then try again.',
  ],
  [null, 'It failed'],
])('says %s as %s', (error, text) => {
  expect(failureOf(error, 'It failed').error).toBe(text);
});
