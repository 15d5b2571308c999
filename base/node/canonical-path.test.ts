/*
 * Checks path keys and runtime paths, first with real folders in a temporary folder, then with a
 * replaced file system lookup and home folder for the macOS cases.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { canonicalPathIdentity, canonicalPathKey, canonicalRuntimePath } from './canonical-path';

const DECOMPOSED = 'cafe\u0301';
const asWritten = (path: string) => path;

let folder: string;
beforeEach(() => {
  // Resolves the temporary folder itself, because it may lie behind a symbolic link, and the
  // expected paths would then differ.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'canonical-path-')));
});
afterEach(() => rmSync(folder, { recursive: true }));

describe('canonicalPathIdentity on a case-sensitive file system', () => {
  it('returns a key with normalized Unicode characters, and the unchanged real path', () => {
    const real = join(folder, DECOMPOSED);
    mkdirSync(real);
    symlinkSync(real, join(folder, 'link'));
    const identity = canonicalPathIdentity(join(folder, 'link/'), { platform: 'linux' });
    expect(identity.realPath).toBe(real);
    expect(identity.degraded).toBe(false);
    expect(identity.key).toBe(`path:${join(folder, 'caf\u00e9')}`);
    expect(canonicalRuntimePath(join(folder, 'link'), { platform: 'linux' })).toBe(real);
  });

  it('uses the absolute path if the file or folder doesn’t exist', () => {
    const identity = canonicalPathIdentity(join(folder, 'Missing', '..', 'None'), {
      platform: 'linux',
    });
    expect(identity).toMatchObject({ realPath: null, degraded: true });
    expect(identity.identityPath).toBe(join(folder, 'None'));
    // Without its trailing separator the root would be empty, so `normalize` falls back to the
    // first character.
    expect(canonicalPathKey('/', { platform: 'linux' })).toBe('/');
  });
});

// `/users/ownership` begins with the home folder's letters, but no slash follows them, so it stays
// as it is.
it.each([
  ['/users/owner', '/Users/Owner'],
  ['/users/owner/Projects/app', '/Users/Owner/Projects/app'],
  ['/Volumes/Work', '/Volumes/Work'],
  ['/users/ownership', '/users/ownership'],
])(
  'on macOS, canonicalRuntimePath corrects only the capitalization of the home folder: %s becomes %s',
  (path, expected) => {
    const options = {
      platform: 'darwin',
      realpathSync: asWritten,
      homedir: '/Users/Owner',
    } as const;
    expect(canonicalRuntimePath(path, options)).toBe(expected);
    expect(canonicalPathKey(path, options)).toBe(expected.toLowerCase());
  },
);
