import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { Environment } from '../../base/common/setting-names';
import { loadStartupEnv } from './startup-environment';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'startup-'));
});
afterEach(() => rmSync(root, { recursive: true }));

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
    cwd: join(root, 'work'),
    resourcesPath: join(root, 'resources'),
    isPackaged,
    processEnv,
  });

describe('an unpackaged application', () => {
  it('reads environment variables from the first .env file that exists, without overwriting existing variables', () => {
    const output = write('output/.env', 'VOSTREL_API_URL=output\nVOSTREL_WS_URL=output');
    const working = write('work/.env', 'VOSTREL_API_URL=work');
    const release: Environment = { VOSTREL_API_URL: 'shell' };
    expect(load(false, release)).toBe(output);
    expect(release).toEqual({ VOSTREL_API_URL: 'shell', VOSTREL_WS_URL: 'output' });

    const development: Environment = { VOSTREL_RUN_MODE: 'development' };
    expect(load(false, development)).toBe(working);
    expect(development.VOSTREL_WS_URL).toBeUndefined();
  });
});

describe('a packaged application', () => {
  it('overrides environment variables with the values in its settings file', () => {
    const file = write('application/dist/release/.env', 'VOSTREL_API_URL=https://new.example');
    const env: Environment = { VOSTREL_API_URL: 'https://old.example', VOSTREL_SOURCE_SHA: 'old' };
    expect(load(true, env)).toBe(file);
    expect(env).toEqual({ VOSTREL_API_URL: 'https://new.example' });
  });

  it('never reads a settings file in the working folder', () => {
    write('work/.env', 'VOSTREL_SIDECAR_PATH=/evil');
    const env: Environment = {};
    expect(load(true, env)).toBeNull();
    expect(env).toEqual({});
  });
});
