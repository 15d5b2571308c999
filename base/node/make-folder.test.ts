import { mkdir, mkdtemp, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { makeFolder } from './make-folder';
import { removeFolderWithRetries } from './remove-folder-fixture';

/** The state of a simulated disk. While it is full, `mkdir` fails with the same errors as in Node.js. */
const disk = vi.hoisted(() => ({ isFull: false }));
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  const refuse = async (path: string, options?: { recursive?: boolean }) => {
    if (!disk.isFull) return real.mkdir(path, options);
    const code = options?.recursive ? 'ENOENT' : 'ENOSPC';
    throw Object.assign(new Error(`${code}: mkdir '${path}'`), { code, path });
  };
  return { ...real, mkdir: refuse };
});

let home: string;
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'make-folder-'));
});
afterEach(() => removeFolderWithRetries(home));

it('makeFolder reports that the disk is full, and creates the folder once there is enough space', async () => {
  disk.isFull = true;
  await expect(mkdir(join(home, 'a'), { recursive: true })).rejects.toThrow('ENOENT');
  await expect(makeFolder(join(home, 'a/b'))).rejects.toThrow('ENOSPC');
  disk.isFull = false;
  await makeFolder(join(home, 'a/b'));
  await makeFolder(join(home, 'a/b'));
  expect((await stat(join(home, 'a/b'))).isDirectory()).toBe(true);
});
