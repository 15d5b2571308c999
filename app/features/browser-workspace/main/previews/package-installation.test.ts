/*
 * Checks the start commands that install packages by running them in a real shell, with tiny
 * scripts in place of npm, npx and pnpm that print their arguments. The printed lines therefore
 * show what ran and in which order, without touching the network. Within each test, the steps
 * build on the files written so far: adding a lockfile, a marker file or a program changes the
 * next result, so the steps can't be reordered freely.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { chmod, mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { createTemporaryFolder } from '../../../project-source/main/project-fixture';
import type { PreviewConfig } from '../../contract/previews';
import type { BrowserWorkspaceRecord } from '../browser-workspace-types';
import {
  addInstallCommandIfPackagesAreMissing,
  addPackageInstallCommand,
} from './package-installation';

it('a preview installs missing packages in their locked versions before it starts', async () => {
  const home = await createTemporaryFolder(onTestFinished);
  // The space and the apostrophe would break the script if its `cd` commands didn't quote their
  // paths.
  const project = join(home, "Ada's shop");
  const cwd = join(project, 'web');
  await mkdir(cwd, { recursive: true });
  const npm = join(home, 'npm');
  await writeFile(npm, '#!/bin/sh\necho "$PWD: $*"\n');
  await chmod(npm, 0o755);
  const recipe: PreviewConfig = {
    version: 1,
    cwd,
    command: '/usr/bin/env',
    args: ['npm', 'run', 'dev'],
    expectedUrl: 'http://127.0.0.1:3000/',
    readinessCheck: { type: 'http' },
  };
  await expect(addPackageInstallCommand(recipe, project)).rejects.toThrow('Commit a npm lockfile');
  await writeFile(join(project, 'package-lock.json'), '{}');
  const { command, args, readinessCheck } = await addPackageInstallCommand(recipe, project);
  const env = { PATH: `${home}:${process.env.PATH}` };
  const run = (more = {}) =>
    execFileSync(command, args, { cwd, env: { ...env, ...more }, encoding: 'utf8' })
      .trim()
      .split('\n');
  // With this variable set, the script skips the installation and goes straight to the server.
  expect(run({ VOSTREL_SECOND_TRY: 'true' })).toEqual([`${cwd}: run dev`]);
  // The server's folder, `web`, has no lockfile, so the search goes up to the project and installs
  // there. The script then changes back to `web` for the server.
  expect(run()).toEqual([
    'Installing saved preview dependencies…',
    `${project}: ci --no-audit --no-fund`,
    `${cwd}: run dev`,
  ]);
  // The installation adds 300,000 ms to the 30,000 ms that apply without a configured timeout.
  expect(readinessCheck.timeoutMs).toBe(330_000);

  const moved = { hasMovedPreview: true, canonicalProjectPath: project } as BrowserWorkspaceRecord;
  // Simulates an interrupted installation, which has left only some of the packages.
  const packages = join(project, 'node_modules');
  await mkdir(join(packages, 'vite'), { recursive: true });
  expect(await addInstallCommandIfPackagesAreMissing(moved, recipe)).toMatchObject({
    command: '/bin/sh',
  });
  // This marker in `node_modules` counts as a finished installation, so the very same
  // configuration object comes back.
  await writeFile(join(packages, '.package-lock.json'), '{}');
  expect(await addInstallCommandIfPackagesAreMissing(moved, recipe)).toBe(recipe);

  // The search stops at the given root, so the lockfile one level above `web` isn't found.
  await expect(addPackageInstallCommand(recipe, cwd)).rejects.toThrow('lockfile');
  await expect(addPackageInstallCommand({ ...recipe, cwd: home }, project)).rejects.toThrow(
    'inside',
  );
  const python = { ...recipe, command: '/usr/bin/python3' };
  expect(await addPackageInstallCommand(python, project)).toMatchObject({
    command: '/usr/bin/python3',
  });
});

it('a preview in a new worktree installs packages with the project’s package manager, through npx if necessary', async () => {
  const home = await createTemporaryFolder(onTestFinished);
  const programs = join(home, 'programs');
  const project = join(home, 'shop');
  await mkdir(programs);
  await mkdir(project);
  const addProgram = (name: string, script: string) =>
    writeFile(join(programs, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  await addProgram('npm', 'echo "npm $*"');
  await addProgram('npx', 'echo "npx $*"');
  await writeFile(join(project, 'package.json'), '{"packageManager":"pnpm@10.1.0"}');
  await writeFile(join(project, 'pnpm-lock.yaml'), "lockfileVersion: '9.0'\n");
  const workspace = {
    hasMovedPreview: true,
    canonicalProjectPath: project,
  } as BrowserWorkspaceRecord;
  const { command, args } = await addInstallCommandIfPackagesAreMissing(workspace, {
    version: 1,
    cwd: project,
    command: join(programs, 'npm'),
    args: ['run', 'dev'],
    expectedUrl: 'http://127.0.0.1:3000/',
    readinessCheck: { type: 'http' },
  });
  const run = () => {
    // The PATH contains nothing but the fake programs, so a pnpm installed on the computer can't
    // affect the result.
    const options = { cwd: project, env: { PATH: programs }, encoding: 'utf8' } as const;
    const { status, stdout } = spawnSync(command, args, options);
    // The first line is the message that announces the installation.
    return { status, lines: stdout.trim().split('\n').slice(1) };
  };
  const install = 'pnpm install --frozen-lockfile';
  expect(run().lines).toEqual([`npx --yes --package=pnpm@10.1.0 -- ${install}`, 'npm run dev']);
  await addProgram('pnpm', 'echo "pnpm $*"');
  expect(run().lines).toEqual([install, 'npm run dev']);
  // The script replaces the exit code 7 with its own 1, and never reaches `npm run dev`.
  await addProgram('pnpm', 'echo "no network"; exit 7');
  expect(run()).toEqual({
    status: 1,
    lines: ['no network', 'The app’s packages could not be installed.'],
  });
});
