/*
 * Tests private files and folders on the real file system, in a new temporary folder for each
 * test.
 */
import {
  chownSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { findOrCreatePrivateFolderIn, writePrivateFileAtomically } from './private-file';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'private-file-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

it('writePrivateFileAtomically makes an existing file readable only for its owner, even if everyone could read it before', async () => {
  const path = join(folder, 'token');
  writeFileSync(path, 'old', { mode: 0o644 });
  await writePrivateFileAtomically(path, 'new ü');
  expect(readFileSync(path, 'utf8')).toBe('new ü');
  expect(statSync(path).mode & 0o777).toBe(0o600);
  // A temporary file left behind would appear in this list.
  expect(readdirSync(folder)).toEqual(['token']);
});

it('writePrivateFileAtomically keeps the old file, and removes its temporary file, if writing fails', async () => {
  const path = join(folder, 'token');
  // A folder that isn't empty can't be replaced by a file, which makes the write fail.
  mkdirSync(join(path, 'full'), { recursive: true });
  await expect(writePrivateFileAtomically(path, 'new')).rejects.toThrow();
  expect(readdirSync(folder)).toEqual(['token']);
});

// Only root may give folders to another user with `chown`, so the test is skipped for everyone
// else.
it.runIf(process.getuid?.() === 0)(
  'finds the same folder for all processes of a user, even after other users have removed theirs',
  () => {
    const claim = () => findOrCreatePrivateFolderIn(folder, 'own');
    const others = ['own', 'own-2'].map((name) => join(folder, name));
    for (const other of others) {
      mkdirSync(other);
      chownSync(other, 12345, 12345);
    }
    // `own` and `own-2` are taken, so this creates `own-3`.
    const ours = claim();
    expect(others).not.toContain(ours);
    expect(statSync(ours).mode & 0o777).toBe(0o700);
    for (const other of others) {
      rmdirSync(other);
      // Once `own` is gone, the preferred name is free again, but the search for an existing
      // folder of this user must still find `own-3` first.
      expect(claim()).toBe(ours);
    }
  },
);
