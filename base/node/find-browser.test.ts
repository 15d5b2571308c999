/*
 * Tests the browser search with stub files in a temporary folder and an explicitly passed
 * environment, and the version check with plain strings.
 */
import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { assertBrowserVersionIsSupported, findBrowser } from './find-browser';

let folder: string;

/**
 * The stub is never run. It needs the execute permission, because that is what the search checks,
 * and `writeFile` doesn't set it by default.
 */
const install = async (name: string) => {
  const path = join(folder, name);
  await writeFile(path, '#!/bin/sh\n');
  await chmod(path, 0o755);
  return path;
};

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'find-browser-'));
});
afterAll(() => rm(folder, { recursive: true }));

it('findBrowser prefers the browser that VOSTREL_CHROMIUM names to those in PATH', async () => {
  await install('chromium');
  const chosen = await install('mine');
  // Both stubs exist in both calls. `mine` isn't a name that the search tries, so only the
  // variable can lead to it.
  expect(await findBrowser({ PATH: folder })).toBe(join(folder, 'chromium'));
  expect(await findBrowser({ PATH: folder, VOSTREL_CHROMIUM: chosen })).toBe(chosen);
});

it.each([
  ['no browser is installed', { PATH: '/nowhere' }, 'No browser was found'],
  [
    'the configured path doesn’t exist',
    { VOSTREL_CHROMIUM: '/nowhere/chromium' },
    '/nowhere/chromium',
  ],
])(
  'the error message of findBrowser says how to configure a browser (%s)',
  async (_name, env, reason) => {
    const failure = findBrowser(env);
    await expect(failure).rejects.toThrow(reason);
    await expect(failure).rejects.toThrow('VOSTREL_CHROMIUM');
  },
);

it('assertBrowserVersionIsSupported throws an error for an old browser version, but not for a newer one', () => {
  // The number between the slash and the first dot counts: 90 is below the minimum of 140, and 156
  // below is above it.
  expect(() => assertBrowserVersionIsSupported('Chrome/90.0.4430.212')).toThrow(
    /too old .*Install Chromium/,
  );
  assertBrowserVersionIsSupported('HeadlessChrome/156.0.1.2');
});
