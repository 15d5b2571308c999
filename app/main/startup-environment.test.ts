/*
 * Checks which settings file `loadStartupEnv` chooses and how it merges the values, with real
 * files in a temporary folder. `write` creates files below that folder, and `load` passes paths
 * below the same folder. The environment object is changed in place, so the tests inspect it after
 * the call.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Environment } from '../../base/common/setting-names';
import { loadStartupEnv } from './startup-environment';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'startup-'));
  // Points the working folder at the place where the last test puts its `.env`, so that a search
  // there would find it.
  vi.spyOn(process, 'cwd').mockReturnValue(join(root, 'work'));
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(root, { recursive: true });
});

function write(path: string, text: string): string {
  const file = join(root, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
  return file;
}

const load = (isPackaged: boolean, processEnv: Environment) =>
  loadStartupEnv({
    applicationFolder: join(root, 'application'),
    dirname: join(root, 'output', 'main'),
    resourcesPath: join(root, 'resources'),
    isPackaged,
    processEnv,
  });

describe('an unpackaged application', () => {
  it('reads environment variables from the first .env file that exists, without overwriting existing variables', () => {
    // The script folder is `output/main`, so `output/.env` is the first candidate.
    const output = write('output/.env', 'VOSTREL_API_URL=output\nVOSTREL_WS_URL=output');
    const application = write('application/.env', 'VOSTREL_API_URL=application');
    const release: Environment = { VOSTREL_API_URL: 'shell' };
    expect(load(false, release)).toBe(output);
    expect(release).toEqual({ VOSTREL_API_URL: 'shell', VOSTREL_WS_URL: 'output' });

    // Development mode tries the application folder first. Only one file is read, so the second
    // variable stays unset.
    const development: Environment = { VOSTREL_RUN_MODE: 'development' };
    expect(load(false, development)).toBe(application);
    expect(development.VOSTREL_WS_URL).toBeUndefined();
  });
});

describe('a packaged application', () => {
  it('overrides environment variables with the values in its settings file', () => {
    const file = write('application/dist/release/.env', 'VOSTREL_API_URL=https://new.example');
    // The file has no `VOSTREL_SOURCE_SHA`, so the inherited value is deleted: it would describe
    // another build.
    const env: Environment = { VOSTREL_API_URL: 'https://old.example', VOSTREL_SOURCE_SHA: 'old' };
    expect(load(true, env)).toBe(file);
    expect(env).toEqual({ VOSTREL_API_URL: 'https://new.example' });
  });
});

it.each([
  ['a packaged application', true, {}],
  ['an unpackaged application', false, {}],
  ['the development mode', false, { VOSTREL_RUN_MODE: 'development' }],
])('%s never reads a settings file in the working folder', (_, isPackaged, inherited) => {
  write('work/.env', 'VOSTREL_SIDECAR_PATH=/evil');
  const env: Environment = { ...inherited };
  expect(load(isPackaged, env)).toBeNull();
  expect(env).toEqual(inherited);
});
