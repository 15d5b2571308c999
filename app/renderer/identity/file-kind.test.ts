/*
 * Checks fileKindFromPath with dots that are missing, last, or in a folder's name.
 */
import { expect, it } from 'vitest';
import { fileKindFromPath } from './file-kind';

// "constructor" would match an inherited property in a plain object.
it.each([
  ['src/', 'folder'],
  ['Makefile', 'folder'],
  ['notes.', 'folder'],
  ['.env', 'config'],
  ['art/logo.SVG', 'image'],
  ['v1.2/notes.txt', 'file'],
  ['v1.2/notes', 'folder'],
  ['a.constructor', 'file'],
  ['  ', 'file'],
])('the path %j gets the icon for the type “%s”', (path, kind) => {
  expect(fileKindFromPath(path)).toBe(kind);
});
