import { chmod, mkdir, mkdtemp, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { RuntimeApplication } from './executables';
import { resolveSidecarRuntimeCommand, resolveSidecarSocketPath } from './sidecar-launch';
import { seedStackCatalog, stackCatalogPath } from './stack-catalog-init';
import { resolveToolRuntimeEnv } from './tool-runtime-env';

let folder: string;
let app: RuntimeApplication;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'launch-'));
  app = {
    userDataPath: join(folder, 'data'),
    homePath: join(folder, 'home'),
    applicationPath: join(folder, 'repository/app'),
    resourcesPath: join(folder, 'resources'),
    isPackaged: false,
  };
  // Sets the home folder, in which the user's own Codex folder is expected.
  vi.stubEnv('HOME', app.homePath);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true });
});

async function install(...names: string[]): Promise<void> {
  for (const name of names) {
    const path = join(folder, name);
    await mkdir(join(path, '..'), { recursive: true });
    await writeFile(path, '');
    await chmod(path, 0o755);
  }
}

describe("the runtime's socket", () => {
  const resolve = (userDataPath = '/data') =>
    resolveSidecarSocketPath({ userDataPath, tmpdir: folder, platform: 'linux' });

  it('is in a private folder, with a different path for each user data folder', async () => {
    const path = resolve();
    expect(path).toMatch(/\/vostrel-sidecar-\d+\/ns-[0-9a-f]{24}\.sock$/);
    expect(resolve('/x/../data')).toBe(path);
    expect(resolve('/other')).not.toBe(path);
    await chmod(join(path, '..'), 0o777);
    resolve();
    expect((await stat(join(path, '..'))).mode & 0o777).toBe(0o700);
  });

  it("isn't created in a folder that is a symbolic link or belongs to another user", async () => {
    const own = join(resolve(), '..');
    await rm(own, { recursive: true });
    await symlink(folder, own);
    expect(() => resolve()).toThrow();
    await rm(own);
    const uid = process.getuid?.() ?? 0;
    expect(() =>
      resolveSidecarSocketPath({ userDataPath: '/d', tmpdir: folder, uid: uid + 1 }),
    ).toThrow('is not a folder, or belongs to another user');
  });
});

it('resolveSidecarRuntimeCommand returns the program in VOSTREL_SIDECAR_PATH, or else Python', () => {
  const command = (env: Record<string, string>, isPackaged = false) =>
    resolveSidecarRuntimeCommand({ ...app, isPackaged }, env, 'linux');
  expect(command({ VOSTREL_SIDECAR_PATH: ' /x/runtime ' })).toEqual({
    command: '/x/runtime',
    args: [],
    env: {},
    source: 'env-override',
  });
  const packaged = command({ VOSTREL_SIDECAR_PATH: ' ', PYTHONPATH: '' }, true);
  const root = join(folder, 'resources/vostrel-sidecar-runtime');
  expect(packaged).toMatchObject({
    command: `${root}/python/bin/python3`,
    args: ['-m', 'vostrel_sidecar.server'],
    env: {
      PYTHONHOME: `${root}/python`,
      PYTHONPATH: `${root}/agent:${root}/agent-runtime:${root}/python/lib/site-packages-vostrel`,
    },
  });
  const venv = command({ VIRTUAL_ENV: '/venv', PYTHONPATH: '/mine' });
  expect(venv.command).toBe('/venv/bin/python3');
  expect(venv.env.PYTHONPATH).toMatch(/repository\/agent-runtime:\/mine$/);
  expect(venv.env.PYTHONPYCACHEPREFIX).toBe(join(app.userDataPath, 'python-cache'));
  expect(command({}).command).toBe('python3');
});

describe("the runtime's environment", () => {
  const logger = { info: vi.fn(), warn: vi.fn() };
  const resolve = (env: Record<string, string> = {}) =>
    resolveToolRuntimeEnv({ app, env, platform: 'linux', arch: 'x64', logger });

  it("contains the path of the bundled Codex program if the configured Codex program isn't executable", async () => {
    const triple = 'resources/codex-bin/vendor/x86_64-unknown-linux-musl';
    await install(`${triple}/bin/codex`, `${triple}/codex-path/rg`, 'home/.local/bin/claude');
    await install('resources/bin/rg', 'resources/git/bin/git');
    await writeFile(join(folder, 'plain'), '');
    app.isPackaged = true;
    const found = resolve({
      VOSTREL_CODEX_BIN: join(folder, 'plain'),
      PATH: '/bin',
      CODEX_HOME: '/ignored',
    });
    expect(found).toEqual({
      CODEX_HOME: join(app.userDataPath, 'codex-home'),
      VOSTREL_CODEX_AUTH_MIGRATE: '1',
      VOSTREL_CODEX_OAUTH_STORE_DIR: join(app.userDataPath, 'codex-oauth'),
      VOSTREL_USER_DATA_PATH: app.userDataPath,
      VOSTREL_RIPGREP_BIN: join(folder, 'resources/bin/rg'),
      VOSTREL_CODEX_BIN: join(folder, triple, 'bin/codex'),
      PATH: `${join(folder, triple, 'codex-path')}:/bin`,
      VOSTREL_CLAUDE_CLI_PATH: join(folder, 'home/.local/bin/claude'),
      VOSTREL_GIT_BIN: join(folder, 'resources/git/bin/git'),
    });
    expect(logger.warn).toHaveBeenCalledWith(expect.stringContaining('is not executable'));
  });

  it("points Codex to a separate settings folder, into which the user's sign-in is copied only once", async () => {
    await mkdir(join(folder, 'home/.codex'), { recursive: true });
    const shared = join(folder, 'home/.codex/auth.json');
    await writeFile(shared, 'first');
    const isolated = join(app.userDataPath, 'codex-home/auth.json');
    resolve({ VOSTREL_CODEX_AUTH_MIGRATE: '0' });
    await expect(readFile(isolated)).rejects.toThrow('ENOENT');
    resolve();
    await writeFile(shared, 'second');
    resolve();
    expect(await readFile(isolated, 'utf8')).toBe('first');
    expect((await stat(isolated)).mode & 0o777).toBe(0o600);
  });

  it("contains the path of the user's list of technology stacks if that file exists", async () => {
    expect(seedStackCatalog(app, logger).status).toBe('failed');
    await install('repository/agent/vostrel_core/default_stack_catalog.yaml');
    expect(seedStackCatalog(app, logger).status).toBe('created');
    expect(seedStackCatalog(app, logger).status).toBe('already-exists');
    expect(resolve().VOSTREL_STACK_CATALOG_PATH).toBe(stackCatalogPath(app));
    expect(resolve({ VOSTREL_STACK_CATALOG_PATH: '/x' }).VOSTREL_STACK_CATALOG_PATH).toBe('/x');
    await install('data/preferences/stack-catalog.yaml');
    expect(stackCatalogPath(app)).toBe(join(app.userDataPath, 'preferences/stack-catalog.yaml'));
  });
});
