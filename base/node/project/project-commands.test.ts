/*
 * Checks the commands derived from a project's package.json and other files, all held in memory.
 * The first two tables cover the package manager: which version is installed, and whether the
 * project needs an install command. The other tests cover apps whose scripts can't be used as they
 * stand, because they start development servers.
 */
import { expect, it } from 'vitest';
import { readProjectCommands } from './project-commands';
import { createProjectFiles } from './project-files-fixture';

/**
 * With a build script, a command calls the package manager even if there are no packages to
 * install. Otherwise `prepare` would be null in the cases that only set `packageManager`.
 */
const build = { scripts: { build: 'make' } };

it.each([
  ['a lock file of pnpm 9', {}, { 'pnpm-lock.yaml': "lockfileVersion: '9.0'\n" }, 'pnpm@9'],
  [
    'settings that pnpm 9 takes for a list of packages',
    {},
    {
      'pnpm-lock.yaml': "lockfileVersion: '9.0'\n",
      'pnpm-workspace.yaml': 'onlyBuiltDependencies:\n',
    },
    'pnpm@10',
  ],
  ['an older lock file', {}, { 'pnpm-lock.yaml': "lockfileVersion: '6.0'\n" }, 'pnpm@8'],
  ['a lock file of the first yarn', {}, { 'yarn.lock': '# yarn lockfile v1\n' }, 'yarn@1'],
  [
    'a lock file of a later yarn',
    {},
    { 'yarn.lock': '# Generated\n\n__metadata:\n  version: 8\n' },
    '@yarnpkg/cli-dist@4',
  ],
  ['a version with its checksum', { packageManager: 'yarn@3.6.4+sha256.00' }, {}, 'cli-dist@3.6.4'],
  ['what is no version', { packageManager: 'pnpm@$(reboot)' }, {}, 'pnpm@9'],
])(
  'installs the version of the package manager that fits %s',
  async (_case, fields, files, brought) => {
    const manifest = JSON.stringify({ ...build, ...fields });
    const { prepare } = await readProjectCommands(
      createProjectFiles({ 'package.json': manifest, ...files }),
    );
    // Compares only the end of the command, where the package and its version stand. If `prepare`
    // is null, the comparison gives undefined and the test fails.
    expect(prepare?.endsWith(brought)).toBe(true);
  },
);

it.each([
  [{ workspaces: ['packages/*'] }, {}, 'npm install'],
  [{}, { 'package-lock.json': '{}' }, 'npm install'],
  [{}, { 'pnpm-workspace.yaml': 'packages:\n' }, 'pnpm install'],
  [{}, {}, undefined],
])(
  'a project with %j in package.json and the files %j is installed with the command: %s',
  async (fields, files, command) => {
    const manifest = JSON.stringify({ ...build, ...fields });
    const { install } = await readProjectCommands(
      createProjectFiles({ 'package.json': manifest, ...files }),
    );
    // The first two words identify the command, whatever options follow. A project without
    // packages has null here, which the optional chaining turns into undefined.
    expect(install?.split(' ').slice(0, 2).join(' ')).toBe(command);
  },
);

// The third script mentions PORT, so it doesn't count as preview-only: the start command stays,
// and no web export is added.
it.each([
  [{ start: 'expo start' }, { build: 'expo export -p web', start: null }],
  [
    { start: 'npx expo start', build: 'x' },
    { build: 'npm run build', start: null },
  ],
  [{ start: 'expo start --port $PORT' }, { build: null, start: 'expo start --port $PORT' }],
])(
  'an Expo app with the scripts %j is built and started with the commands %j',
  async (scripts, commands) => {
    const dependencies = { expo: '1', 'react-native-web': '1' };
    const manifest = JSON.stringify({ scripts, dependencies });
    const found = await readProjectCommands(createProjectFiles({ 'package.json': manifest }));
    expect(found).toMatchObject(commands);
  },
);

it('the build command of a Next.js app without a build script is "next build"', async () => {
  // The build command follows from "next dev" in the start script, not from the dependency.
  const manifest = JSON.stringify({ scripts: { start: 'next dev' }, dependencies: { next: '16' } });
  const { build } = await readProjectCommands(createProjectFiles({ 'package.json': manifest }));
  expect(build).toBe('next build');
});
