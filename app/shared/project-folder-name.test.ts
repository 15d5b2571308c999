/*
 * Checks which project names are accepted on each platform and which folder names they become.
 */
import { expect, it } from 'vitest';
import { normalizeProjectFolderName, projectFolderNameError } from './project-folder-name';

const REQUIRED = 'Project name is required.';
/**
 * This is a matcher, not a string, so the tests compare with toEqual instead of toBe.
 */
const REFUSED = expect.stringContaining('Choose a shorter name');

it.each([
  ['My App', 'my_app'],
  ['Rock ’n’ Roll', 'rock_n_roll'],
  ["\u00a0Ada's \u3000 shop ", 'adas_shop'],
  ['Cafe\u0301', 'caf\u00e9'],
  ['Shop:2', 'shop_2'],
  ['C# notes', 'c__notes'],
  ['FAQ?', 'faq_'],
])('accepts the project name "%s" and converts it to the folder name "%s"', (name, folder) => {
  expect(projectFolderNameError(name, 'win32')).toBeNull();
  expect(normalizeProjectFolderName(name)).toBe(folder);
});

// The limit is 255 - 18 = 237 bytes of UTF-8: 118 two-byte letters plus "e" fit exactly, while 119
// take 238. A lone apostrophe is refused because its folder name would be empty.
it.each([
  ['', REQUIRED],
  [' \u00a0', REQUIRED],
  [7, REQUIRED],
  ['..', REFUSED],
  ['a/b', REFUSED],
  ['a\\b', REFUSED],
  ['a\u200db', REFUSED],
  ['a\nb', REFUSED],
  ['a\ud800', REFUSED],
  ["'", REFUSED],
  [`${'é'.repeat(118)}e`, null],
  ['é'.repeat(119), REFUSED],
])('returns an error for the project name %j if it is not allowed', (name, error) => {
  expect(projectFolderNameError(name, 'linux')).toEqual(error);
});

// Each name breaks only the rule that applies to win32.
it.each(['con.txt', 'Lpt9', 'shop.', 'a<b', 'what*'])(
  'the project name "%s" is rejected on Windows, but accepted on macOS',
  (name) => {
    expect(projectFolderNameError(name, 'win32')).toEqual(REFUSED);
    expect(projectFolderNameError(name, 'darwin')).toBeNull();
  },
);
