/*
 * Checks how `findBrowser` chooses a browser and what it says when it can't use one. Small shell
 * scripts that print a version stand in for browsers, in a temporary folder that all tests share
 * and that is deleted at the end.
 */
import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { findBrowser } from './find-browser';

let folder: string;

const install = async (name: string, answer: string) => {
  const path = join(folder, name);
  // The answer is inserted into a double-quoted shell string, so it must not contain quotes,
  // backticks or dollar signs.
  await writeFile(path, `#!/bin/sh\necho "${answer}"\n`);
  await chmod(path, 0o755);
  return path;
};

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'find-browser-'));
});
afterAll(() => rm(folder, { recursive: true }));

it('takes the chosen browser before the one in PATH', async () => {
  await install('chromium', 'Chromium 150.0.1.2');
  const chosen = await install('mine', 'Chromium 160.0.1.2 built here');
  expect(await findBrowser({ PATH: folder })).toBe(join(folder, 'chromium'));
  expect(await findBrowser({ PATH: folder, VOSTREL_CHROMIUM: chosen })).toBe(chosen);
});

it.each([
  ['missing', { PATH: '/nowhere' }, 'No browser was found'],
  ['not where the setting says', { VOSTREL_CHROMIUM: '/nowhere/chromium' }, '/nowhere/chromium'],
])('says what to install when it is %s', async (_name, env, reason) => {
  // Both assertions wait for this one promise, so the setting's name must appear in the same
  // message as the reason.
  const failure = findBrowser(env);
  await expect(failure).rejects.toThrow(reason);
  await expect(failure).rejects.toThrow('VOSTREL_CHROMIUM');
});

it('says so when it is too old', async () => {
  const old = await install('old', 'Chromium 90.0.4430.212');
  await expect(findBrowser({ VOSTREL_CHROMIUM: old })).rejects.toThrow(
    /too old .*Install Chromium/,
  );
});
