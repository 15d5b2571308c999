import { expect, it } from 'vitest';
import { callsTogether } from './tool-calls';

const tools = [
  { name: 'read', onlyReads: true },
  { name: 'list', onlyReads: true },
  { name: 'write', onlyReads: false },
];

it.each([
  ['read list read', 'read+list+read'],
  ['read write read read', 'read write read+read'],
  ['write write', 'write write'],
  ['unknown read', 'unknown read'],
  ['read '.repeat(12).trim(), `${'read+'.repeat(9)}read read+read`],
])('runs “%s” as “%s”', (calls, together) => {
  const groups = callsTogether(
    calls.split(' ').map((name) => ({ name })),
    tools,
  );
  expect(groups.map((group) => group.map(({ name }) => name).join('+')).join(' ')).toBe(together);
});
