/*
 * Uses this test file itself as the path that exists but isn't a folder, so no temporary files are
 * needed.
 */
import { expect, it } from 'vitest';
import { isFolder } from './is-folder';

it.each([
  ['a folder', import.meta.dirname, true],
  ['a file', import.meta.filename, false],
  ['what is gone', `${import.meta.dirname}/gone`, false],
  ['what would lie in a file', `${import.meta.filename}/below`, false],
])('isFolder returns true only for an existing folder: %s', (_what, path, expected) => {
  expect(isFolder(path)).toBe(expected);
});
