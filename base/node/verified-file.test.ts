/*
 * Checks in a temporary folder what a failed verification leaves behind, first without and then
 * with an earlier version of the file.
 */
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { writeAndVerifyFile } from './verified-file';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'guarded-'));
});
afterEach(() => rm(folder, { recursive: true }));

it('writeAndVerifyFile restores the previous file, or removes the new one, if the written content is wrong', async () => {
  const path = join(folder, 'inner', 'file');
  // The validator rejects any content, so the write itself succeeds and only the check afterwards
  // fails.
  const fail = () => writeAndVerifyFile(path, 'bad', { isWrittenContentValid: () => false });
  await expect(fail()).rejects.toThrow('readback verification failed');
  expect(await readdir(join(folder, 'inner'))).toEqual([]);
  await writeAndVerifyFile(path, 'good');
  await expect(fail()).rejects.toThrow('readback verification failed');
  expect(await readFile(path, 'utf8')).toBe('good');
  // Restoring renames the backup, so no second file remains beside the original.
  expect(await readdir(join(folder, 'inner'))).toEqual(['file']);
});
