import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { createEnvironmentVariableManager } from './app-environments';

vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  const removeUnlessLocked: typeof rm = async (path, options) => {
    if (String(path).endsWith('locked')) throw new Error('EACCES');
    return real.rm(path, options);
  };
  return { ...real, rm: removeUnlessLocked };
});

it('if the folder of a deleted project is locked, the data of other deleted projects is still removed', async () => {
  const complaint = vi.spyOn(console, 'error').mockReturnValue();
  const appData = await mkdtemp(join(tmpdir(), 'app-data-'));
  for (const name of ['locked', 'other', 'shop']) await mkdir(join(appData, name));
  for (const name of ['other', 'shop']) await writeFile(join(appData, `${name}.uploads`), '');
  const options = { appData } as Parameters<typeof createEnvironmentVariableManager>[0];
  await createEnvironmentVariableManager(options).tidy((id) => id === 'shop');
  expect(await readdir(appData)).toEqual(['locked', 'shop', 'shop.uploads']);
  expect(complaint).toHaveBeenCalledOnce();
  await rm(appData, { recursive: true });
});
