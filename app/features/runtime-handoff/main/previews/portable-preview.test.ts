/*
 * Checks that preview configurations survive the conversion to a portable form and back, that
 * configurations tied to this computer or to outside folders are refused, and that a start command
 * is discovered only when the project leaves no doubt. Each test gets its own temporary project on
 * disk, because the tested code resolves real paths and symbolic links.
 */
import { mkdir, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import type { PreviewConfig } from '../../../browser-workspace/contract/previews';
import { createTemporaryFolder } from '../../../project-source/main/project-fixture';
import { write } from '../source/source-fixture';
import { discoverProjectPreview } from './discover-preview';
import { localFromPortable, portableFromLocal } from './portable-preview';

let project: string;

beforeEach(async () => {
  project = await createTemporaryFolder(onTestFinished);
  await mkdir(join(project, 'web'));
});

/**
 * A valid configuration inside the project. Each test overrides only the field that it is about.
 */
const recipe = (changes: Partial<PreviewConfig> = {}): PreviewConfig => ({
  version: 1,
  cwd: join(project, 'web'),
  command: '/opt/tools/vite',
  args: ['--open'],
  expectedUrl: 'http://127.0.0.1:5173/',
  readinessCheck: { type: 'http' },
  ...changes,
});

it('a preview configuration can be transferred to another computer and back', () => {
  // The program's folder is dropped, so `/opt/tools/vite` becomes `vite`. On the way back, `env`
  // looks it up in the `PATH`.
  const portable = portableFromLocal(project, recipe({ env: { A: '1' } }));
  expect(portable).toMatchObject({ cwdRelative: 'web', argv: ['vite', '--open'], env: { A: '1' } });
  expect(portable && localFromPortable(project, portable)).toMatchObject({
    cwd: join(project, 'web'),
    command: '/usr/bin/env',
    args: ['vite', '--open'],
  });
  // A launcher disappears completely, and its first argument becomes the program.
  const launched = recipe({ command: '/x/mise-preview-launcher', args: ['npm', 'run', 'dev'] });
  expect(portableFromLocal(project, launched)?.argv).toEqual(['npm', 'run', 'dev']);
  expect(portableFromLocal(project, null)).toBeNull();
});

it('a preview configuration can’t be transferred if it depends on this computer or on other folders', async () => {
  expect(() => portableFromLocal(project, recipe({ cwd: '/' }))).toThrow('inside the project');
  const shell = { enabled: true, command: 'npm start' };
  expect(() => portableFromLocal(project, recipe({ shell }))).toThrow('shell previews');
  // `out/tmp` looks like a path inside the project, but the link leads to the root of the file
  // system. Only resolving links reveals that.
  await symlink('/', join(project, 'out'));
  const portable = portableFromLocal(project, recipe());
  if (!portable) throw new Error('There is one.');
  for (const cwdRelative of ['..', 'out/tmp']) {
    expect(() => localFromPortable(project, { ...portable, cwdRelative })).toThrow('escapes');
  }
  // The folder doesn't have to exist yet, since missing parts are appended to the closest existing
  // parent.
  expect(localFromPortable(project, { ...portable, cwdRelative: 'new/app' }).cwd).toContain('new');
});

/**
 * Both frameworks are installed, so only the script decides between them.
 */
const manifest = (dev: string, more = {}) =>
  JSON.stringify({ scripts: { dev }, devDependencies: { vite: '7', next: '16' }, ...more });

// In the first case the root wins over `web`, and port 4000 from the script replaces the default
// 5173. In the second, `web` names no package manager and inherits pnpm from the root.
it.each<[string, Record<string, string>, string[] | null]>([
  [
    'an npm project',
    { 'package.json': manifest('vite --port 4000'), 'web/package.json': manifest('vite') },
    ['npm', 'run', 'dev', '--', '--host', '127.0.0.1', '--strictPort', '--port', '4000'],
  ],
  [
    'a package in a repository with another package manager',
    { 'package.json': '{"packageManager":"pnpm@9.1.0"}', 'web/package.json': manifest('next dev') },
    ['pnpm', 'run', 'dev', '--hostname', '127.0.0.1', '--port', '3000'],
  ],
  ['a script that only builds the project', { 'package.json': manifest('vite build') }, null],
  ['a script with several commands', { 'package.json': manifest('vite && rm a') }, null],
  [
    'two possible scripts',
    { 'web/package.json': manifest('vite'), 'app/package.json': manifest('vite') },
    null,
  ],
  [
    'lockfiles of two package managers',
    { 'package.json': manifest('vite'), 'yarn.lock': '', 'pnpm-lock.yaml': '' },
    null,
  ],
])(
  'discoverProjectPreview returns a command only if the project’s files are unambiguous: %s',
  async (_name, files, argv) => {
    await write(project, files);
    expect((await discoverProjectPreview(project))?.argv ?? null).toEqual(argv);
  },
);
