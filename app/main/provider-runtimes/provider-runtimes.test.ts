import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  chmod,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rm,
  stat,
  symlink,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { DesktopSetupStatus } from '../../shared/channels/desktop-setup';
import { type ProviderSetupOptions, setupProviderRuntimes } from './setup-provider-runtimes';

const PREFIX = 'https://downloads.example/runtimes/';
const digest = (content: Buffer | string) => createHash('sha256').update(content).digest('hex');

let folder: string;
let asked: string[];
/** The archives on the download server, by URL path. */
let archives: Map<string, Buffer>;
const server = createServer(({ url = '' }, response) => {
  asked.push(url);
  const archive = archives.get(url);
  response.writeHead(archive ? 200 : 503).end(archive);
});

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  folder = await mkdtemp(join(tmpdir(), 'provider-runtimes-'));
  asked = [];
  archives = new Map();
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  // The application unpacks archives with its own Python. In these tests, a shell script takes its place.
  const python = join(folder, 'resources/vostrel-sidecar-runtime/python/bin');
  await mkdir(python, { recursive: true });
  await writeFile(join(python, 'python3'), '#!/bin/sh\nexec tar -xzf "$2" -C "$3"\n', {
    mode: 0o755,
  });
  await writeFile(join(folder, 'lsof'), '#!/bin/sh\nexit 1\n', { mode: 0o755 });
});
afterEach(async () => {
  vi.restoreAllMocks();
  server.closeAllConnections();
  await new Promise((resolve) => server.close(resolve));
  await rm(folder, { recursive: true });
});

async function publishProgram(
  provider: string,
  version: string,
  change = async (_program: string) => {},
) {
  const built = await mkdtemp(join(folder, 'built-'));
  const text = `#!/bin/sh\necho "${provider} ${version}"\n`;
  const program = join(built, 'bin', provider);
  await mkdir(join(built, 'bin'));
  await writeFile(program, text);
  await chmod(program, 0o755);
  await change(program);
  const archive = execFileSync('tar', ['-czf', '-', '-C', built, 'bin']);
  archives.set(`/${provider}.tgz`, archive);
  return {
    provider,
    platform: 'darwin',
    arch: 'arm64',
    version,
    entrypoint: `bin/${provider}`,
    archive: {
      url: `${PREFIX}${provider}.tgz`,
      sha256: digest(archive),
      size: archive.length,
      format: 'tar.gz',
    },
    files: [{ path: `bin/${provider}`, size: text.length, mode: 0o755, sha256: digest(text) }],
  };
}

async function setUp(
  runtimes: Awaited<ReturnType<typeof publishProgram>>[],
  options: Partial<ProviderSetupOptions> = {},
) {
  const resourcesPath = join(folder, 'resources');
  const manifest = join(resourcesPath, 'provider-runtime-manifest.json');
  await writeFile(manifest, JSON.stringify({ schemaVersion: 1, runtimes }));
  const { port } = server.address() as AddressInfo;
  const quitting = new AbortController();
  const phases: string[] = [];
  const environment = setupProviderRuntimes({
    resourcesPath,
    userDataPath: folder,
    downloadPrefix: PREFIX,
    signal: quitting.signal,
    fetch: (url, request) =>
      fetch(String(url).replace(PREFIX, `http://127.0.0.1:${port}/`), request),
    env: { PATH: process.env.PATH },
    arch: 'arm64',
    openFilesTool: join(folder, 'lsof'),
    retryMs: 10,
    onStatus: ({ phase }: DesktopSetupStatus) => {
      if (phases.at(-1) !== phase) phases.push(phase);
      if (phase === 'retrying') quitting.abort();
    },
    ...options,
  });
  return { environment: await environment, phases };
}

const installed = (provider: string) => readdir(join(folder, 'runtimes', provider));

it('agent programs are downloaded and verified once, and reused at the next start', async () => {
  const pins = [await publishProgram('claude', '2.0.1'), await publishProgram('codex', '0.9.0')];
  const { environment, phases } = await setUp(pins);
  expect(phases).toContain('downloading');
  expect(phases.at(-1)).toBe('starting');
  const claude = join(folder, 'runtimes/claude', `2.0.1-arm64-${pins[0]?.archive.sha256}`);
  expect(environment).toEqual({
    VOSTREL_CLAUDE_CLI_PATH: join(claude, 'bin/claude'),
    VOSTREL_MANAGED_CLAUDE_CLI_PATH: join(claude, 'bin/claude'),
    VOSTREL_CODEX_BIN: expect.stringMatching(/codex\/0\.9\.0-arm64-.*\/bin\/codex$/),
    DISABLE_AUTOUPDATER: '1',
  });
  expect(asked.sort()).toEqual(['/claude.tgz', '/codex.tgz']);
  expect((await setUp(pins)).environment).toEqual(environment);
  expect(asked).toHaveLength(2);

  // Damages one of the two programs, so that only this one is downloaded again.
  await writeFile(join(claude, 'bin/claude'), 'damaged');
  expect((await setUp(pins)).environment).toEqual(environment);
  expect(asked).toHaveLength(3);
  expect(await readFile(join(claude, 'bin/claude'), 'utf8')).toContain('2.0.1');
});

it.each<[string, (program: string) => Promise<void>]>([
  [
    'is a link',
    async (program) => {
      await rm(program);
      await symlink('/bin/true', program);
    },
  ],
  ['has other rights', (program) => chmod(program, 0o777)],
  ['has another content', (program) => writeFile(program, '#!/bin/sh\necho "claude 2.0.2"\n')],
])('an agent program is not installed if its file %s', async (_name, change) => {
  const pins = [
    await publishProgram('claude', '2.0.1', change),
    await publishProgram('codex', '0.9.0'),
  ];
  const { environment, phases } = await setUp(pins);
  expect([environment, phases.at(-1)]).toEqual([null, 'retrying']);
  expect(await installed('claude')).toEqual([]);
  // Checks that Codex was installed, although installing Claude Code has failed.
  expect(await installed('codex')).toHaveLength(1);
});

it('the download of an agent program is repeated until its archive is correct', async () => {
  const pins = [await publishProgram('claude', '2.0.1'), await publishProgram('codex', '0.9.0')];
  const whole = archives.get('/codex.tgz') ?? Buffer.alloc(0);
  const answers = [Buffer.concat([whole, whole]), whole.subarray(1), undefined, whole];
  const retried = vi.fn(() => {
    const next = answers.shift();
    if (next) archives.set('/codex.tgz', next);
    else archives.delete('/codex.tgz');
  });
  retried();
  const { environment } = await setUp(pins, {
    onStatus: ({ phase }) => phase === 'retrying' && retried(),
  });
  expect(environment).toHaveProperty('VOSTREL_CODEX_BIN');
  const reasons = vi.mocked(console.warn).mock.calls.map(([, error]) => error.message);
  expect(reasons).toEqual([
    'Runtime download exceeds pinned size',
    'Runtime download checksum mismatch. Retry to download a fresh copy.',
    'Download failed (503). Check your connection and retry.',
  ]);
  expect(asked.filter((url) => url === '/claude.tgz')).toHaveLength(1);
});

it("only agent programs that the user hasn't installed are downloaded, and the previous version of each downloaded program is kept", async () => {
  const own = join(folder, 'lsof');
  const pins = [await publishProgram('claude', '2.0.1'), await publishProgram('codex', '0.9.0')];
  for (const [minor, age] of [
    [1, 300],
    [2, 100],
    [3, 200],
  ]) {
    const older = join(folder, 'runtimes/codex', `0.${minor}.0-arm64-${digest(String(minor))}`);
    await mkdir(older, { recursive: true });
    const time = Date.now() / 1000 - (age ?? 0);
    await utimes(older, time, time);
  }
  const { environment } = await setUp(pins, { env: { VOSTREL_CLAUDE_CLI_PATH: own } });
  expect(environment).toEqual({
    VOSTREL_CLAUDE_CLI_PATH: own,
    VOSTREL_CODEX_BIN: expect.any(String),
  });
  expect(asked).toEqual(['/codex.tgz']);
  const versions = (await installed('codex')).map((name) => name.split('-')[0]);
  expect(versions.sort()).toEqual(['0.2.0', '0.9.0']);
  expect((await stat(environment?.VOSTREL_CODEX_BIN ?? '')).isFile()).toBe(true);
});
