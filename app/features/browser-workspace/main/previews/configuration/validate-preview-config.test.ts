/*
 * Tests validation, normalization before saving and the conversion of tool parameters against a
 * real temporary project. Real folders and symbolic links are needed because validation resolves
 * paths on disk and the launcher check follows links to programs. The folder tree is built once
 * when the module loads, is shared by the tests, and is removed after the last one. Most cases
 * start from a valid configuration and change one property, so that an error can be traced to that
 * property.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, it } from 'vitest';
import { PreviewConfigureParams } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/preview';
import type { PreviewConfig } from '../../../contract/previews';
import { buildPreviewConfigFromToolParams } from './config-from-tool';
import { normalizePreviewConfigForSave, validatePreviewConfig } from './validate-preview-config';

/**
 * The system's temporary folder can itself be a symbolic link. Resolving it first lets the tests
 * compare the returned real paths with paths built from `folder`.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'preview-recipe-')));
const root = join(folder, 'project');
mkdirSync(join(root, 'web'), { recursive: true });
mkdirSync(join(folder, 'other'));
// This link lies inside the project but leads out of it, so a comparison of the unresolved paths
// would accept it.
symlinkSync(join(folder, 'other'), join(root, 'away'));
// This link stays inside the project, so it is accepted and resolved to `web`.
symlinkSync(join(root, 'web'), join(root, 'site'));
writeFileSync(join(root, 'file'), '');
// The name `serve` looks harmless to a check of names. Only the resolved target reveals the shell.
symlinkSync('/bin/sh', join(root, 'serve'));
afterAll(() => rmSync(folder, { recursive: true }));

const createConfig = (change: Partial<PreviewConfig> = {}): PreviewConfig => ({
  version: 1,
  cwd: root,
  command: '/usr/bin/node',
  args: ['server.js'],
  expectedUrl: 'http://localhost:3000',
  readinessCheck: { type: 'http' },
  ...change,
});

/**
 * A missing folder and a path to a file share this message, because both fail the same check for
 * an existing folder.
 */
const UNRESOLVED = 'Preview cwd could not be resolved. It may not exist or is not accessible.';
const OUTSIDE = 'Preview cwd must be inside the project workspace.';

describe('validatePreviewConfig', () => {
  it('resolves symbolic links and normalizes URLs', () => {
    // The spaces around the path show that it is trimmed before the check for an absolute path,
    // which a leading space would fail.
    const { value } = validatePreviewConfig(root, createConfig({ cwd: ` ${join(root, 'site')} ` }));
    expect(value).toEqual(
      createConfig({
        cwd: join(root, 'web'),
        expectedUrl: 'http://localhost:3000/',
        readinessCheck: { type: 'http', url: 'http://localhost:3000/' },
      }),
    );
  });

  // Each row gives a description, the changed properties, the expected message and, if it isn't
  // `invalid_preview_config`, the error code.
  it.each<[string, Partial<PreviewConfig>, string, string?]>([
    [
      'a relative folder',
      { cwd: 'web' },
      'Preview cwd must be an absolute path inside the project workspace.',
    ],
    ['a missing folder', { cwd: join(root, 'gone') }, UNRESOLVED],
    ['a file', { cwd: join(root, 'file') }, UNRESOLVED],
    ['a link to a folder outside the project', { cwd: join(root, 'away') }, OUTSIDE],
    ['a folder outside the project', { cwd: join(folder, 'other') }, OUTSIDE],
    [
      'no command',
      { command: ' ' },
      'Preview configuration requires cwd, command, and expected_url.',
    ],
    [
      'a command without its path',
      { command: 'node' },
      'Preview command must be an absolute executable path (no PATH lookup).',
    ],
    [
      'variables that can inject code',
      { env: { FOO: '1', LD_PRELOAD: 'x', path: 'y' } },
      'Preview env cannot set loader/runtime injection variable(s): LD_PRELOAD, path.',
    ],
    [
      'an address on another computer',
      { expectedUrl: 'http://0.0.0.0:3000' },
      'URL must resolve to a loopback host (localhost, *.localhost, 127.0.0.0/8, or ::1).',
      'non_loopback_host',
    ],
    [
      'an unsupported scheme',
      { expectedUrl: 'ftp://localhost' },
      'Only http and https URLs are supported.',
      'unsupported_scheme',
    ],
    [
      'a readiness check without a port',
      { readinessCheck: { type: 'port', port: 0 } },
      'Preview readiness_port must be a positive integer for port checks.',
    ],
    [
      'a readiness check of another computer',
      { readinessCheck: { type: 'port', port: 1, host: '0.0.0.0' } },
      'Preview readiness_host must be a loopback host (localhost, *.localhost, 127.0.0.0/8, or ::1).',
      'non_loopback_host',
    ],
    [
      'a readiness check with an empty address',
      { readinessCheck: { type: 'http', url: '' } },
      'URL is required.',
      'invalid_url',
    ],
  ])('returns an error for %s', (_, change, message, code = 'invalid_preview_config') => {
    // The whole error is compared, so a change to a code or a message fails here too.
    expect(validatePreviewConfig(root, createConfig(change)).error).toEqual({ code, message });
  });

  it('requires a project, but accepts one whose folder is missing', () => {
    expect(validatePreviewConfig(null, createConfig()).error?.message).toBe(
      'Preview configuration requires a project workspace path.',
    );
    // The working folder equals the project root here, which is the one case in which a folder
    // that doesn't exist is accepted. The same path below an existing project gives `UNRESOLVED`.
    const gone = join(folder, 'gone');
    expect(validatePreviewConfig(gone, createConfig({ cwd: gone })).value?.cwd).toBe(gone);
  });
});

it('normalizePreviewConfigForSave removes the approval of the shell command', () => {
  // The cast allows an incomplete approval, since the test only needs to see that it is removed.
  const approval = { approvedBy: 'main' } as NonNullable<PreviewConfig['shell']>['approval'];
  const shell = { enabled: true, command: ' npm i\r\nnpm start ', approval };
  // `more` stands for an unknown property. It must disappear, because the readiness check is
  // rebuilt from known properties instead of being copied.
  const check = { type: 'http' as const, url: ' http://localhost/ ', more: 1 };
  expect(normalizePreviewConfigForSave(createConfig({ shell, readinessCheck: check }))).toEqual(
    createConfig({
      shell: { enabled: true, command: 'npm i\nnpm start' },
      readinessCheck: { type: 'http', url: 'http://localhost/' },
    }),
  );
  // A disabled shell is dropped together with its command, which leaves a configuration without a
  // `shell` property.
  expect(
    normalizePreviewConfigForSave(createConfig({ shell: { ...shell, enabled: false } })),
  ).toEqual(createConfig());
});

describe('buildPreviewConfigFromToolParams', () => {
  // `fromPartial` fills omitted fields with the defaults of the protocol message, such as empty
  // text, 0 or an empty list, so the code under test sees what a tool call with omitted parameters
  // contains.
  const build = (change: Partial<PreviewConfigureParams>) =>
    buildPreviewConfigFromToolParams(
      root,
      PreviewConfigureParams.fromPartial({
        cwd: root,
        command: '/usr/bin/node',
        expectedUrl: 'http://localhost:3000/',
        ...change,
      }),
    );

  it('uses default values for omitted parameters', () => {
    // The status 0 is filtered out and 200 stays. The empty readiness type becomes `http`, and the
    // empty readiness URL falls back to the expected URL.
    expect(build({ readinessExpectStatus: [0, 200] }).value).toEqual({
      version: 1,
      cwd: root,
      command: '/usr/bin/node',
      args: [],
      expectedUrl: 'http://localhost:3000/',
      readinessCheck: { type: 'http', url: 'http://localhost:3000/', expectStatus: [200] },
    });
    // The type is trimmed but its case isn't changed, so `HTTP` is refused.
    expect(build({ readinessType: 'HTTP' }).error?.message).toBe(
      'Preview readiness_type must be "http" or "port".',
    );
  });

  // The rows for `env` follow its arguments up to the program it starts. With `-u A sh`, `A` is
  // skipped as the option's value and `sh` is found. With `-C web ../serve`, the path is resolved
  // from `web`, which leads back to the link in the root. With `A=1 npm run sh`, the search stops
  // at `npm`, so the later `sh` is only an argument.
  it.each<[string, string[], boolean]>([
    ['/bin/bash', [], true],
    ['/opt/PowerShell.exe', [], true],
    [join(root, 'serve'), [], true],
    ['/usr/bin/env', ['-i', 'A=1', 'sh', '-c', 'x'], true],
    ['/usr/bin/env', ['-u', 'A', 'sh'], true],
    ['/usr/bin/env', ['-S', 'sh -c x'], true],
    ['/usr/bin/env', ['./serve'], true],
    ['/usr/bin/env', ['-C', 'web', '../serve'], true],
    ['/usr/bin/env', ['A=1', 'npm', 'run', 'sh'], false],
    ['/usr/bin/npm', ['run', 'dev'], false],
  ])('refuses commands that can start a shell: %s %j (refused: %s)', (command, args, isShell) => {
    // An accepted command has no error, so its message is `undefined`.
    expect(build({ command, args }).error?.message).toBe(
      isShell
        ? 'Set command to a program such as npm. Shells and osascript are not allowed.'
        : undefined,
    );
  });
});
