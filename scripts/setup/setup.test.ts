/*
 * Checks how the setup scripts find out what is missing and how they install it. A new temporary
 * folder per test serves as the project folder in the package tests, and as the whole PATH in the
 * program tests, where small shell scripts play the installed programs. The fake npm and the fake
 * installers write their arguments to the file `asked` there, so a test can tell which command was
 * run. The fakes also change the folder as an installation would, so a later check sees the
 * result.
 */
import { chmod, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

// Computes the paths of these scripts, so that TypeScript doesn't report that they have no type declarations.
const { arePackagesInstalled, installPackages } = await import(
  join(import.meta.dirname, 'packages.mjs')
);
const { findMissingPrograms, installPrograms } = await import(
  join(import.meta.dirname, 'programs.mjs')
);

let folder: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'setup-'));
});

afterEach(async () => {
  // The tests share one process, so a replaced PATH, platform or user ID would otherwise carry
  // over into the next test.
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  await rm(folder, { recursive: true });
});

describe('the packages in the lock file', () => {
  // The first case expects `true` although npm's list contains just `one`. The entry for the
  // project itself and an absent optional package must therefore not count as missing.
  const wanted = {
    '': { name: 'project' },
    'node_modules/one': { version: '1.0.0', integrity: 'a' },
    'node_modules/for-others': { version: '1.0.0', integrity: 'b', optional: true },
  };
  const one = wanted['node_modules/one'];

  it.each([
    ['all there', { 'node_modules/one': one }, true],
    ['another version', { 'node_modules/one': { ...one, version: '1.0.1' } }, false],
    ['nothing', {}, false],
    ['one whose folder is gone', { 'node_modules/one': one }, false],
  ])(
    'count as installed only if npm lists them and their folders exist: %s',
    async (name, installed, expected) => {
      await writeFile(join(folder, 'package-lock.json'), JSON.stringify({ packages: wanted }));
      // The case's name decides which folder exists. The case with "gone" has the same list as the
      // first one, but gets `node_modules/two`, so only the folder check can make it fail.
      await mkdir(join(folder, 'node_modules', name.includes('gone') ? 'two' : 'one'), {
        recursive: true,
      });
      await writeFile(
        join(folder, 'node_modules', '.package-lock.json'),
        JSON.stringify({ packages: installed }),
      );
      expect(arePackagesInstalled(folder)).toBe(expected);
    },
  );

  it('are all installed again after an interrupted installation', async () => {
    const asked = join(folder, 'asked');
    // `end` runs after the command has been recorded and `node_modules` exists, so it decides
    // whether the installation is completed or cut off.
    const npm = (end: string) =>
      writeFile(
        join(folder, 'npm.js'),
        `const fs = require('node:fs');
fs.appendFileSync('asked', process.argv[2] + ' ');
fs.mkdirSync('node_modules', { recursive: true });
${end}`,
      );
    vi.stubEnv('npm_execpath', join(folder, 'npm.js'));
    const cutOff = async () => {
      await npm(`process.kill(process.pid, 'SIGKILL');`);
      expect(() => installPackages(folder)).toThrow('could not be installed');
    };
    const whole = async () => {
      await npm(`fs.writeFileSync('node_modules/.package-lock.json', '{}');`);
      installPackages(folder);
    };
    // The calls record `ci`, `ci`, `install`, `install`, `ci`, `install`. A call uses `install`
    // only if the one before it was completed. The fifth uses `ci` because the fourth was killed,
    // although the second and third had succeeded.
    for (const install of [cutOff, whole, whole, cutOff, whole, whole]) await install();
    expect(await readFile(asked, 'utf8')).toBe('ci ci install install ci install ');
  });
});

describe('missing programs', () => {
  const options = { withTests: false };
  /** Simulates a system on which only the given programs and `gh` are installed. */
  async function provide(...programs: [name: string, script?: string][]): Promise<void> {
    // Hides the programs of the computer that runs the tests. Scripts in this folder must
    // therefore use shell built-ins or absolute paths, such as `/bin/chmod`.
    vi.stubEnv('PATH', folder);
    for (const name of ['VOSTREL_CHROMIUM', 'DISPLAY', 'WAYLAND_DISPLAY']) vi.stubEnv(name, '');
    for (const [name, script = 'exit 0'] of [...programs, ['gh']] as typeof programs) {
      await writeFile(join(folder, name), `#!/bin/sh\n${script}\n`);
      await chmod(join(folder, name), 0o755);
    }
  }
  const titlesOf = (programs: { title: string }[]) => programs.map(({ title }) => title);
  const INSTALLER = `[ "$1" = install ] || exit 0
folder=${'$'}{0%/*}
echo "$@" > "$folder/asked"
for name; do printf '#!/bin/sh\\n' > "$folder/$name"; /bin/chmod 755 "$folder/$name"; done`;

  it('are installed if the user has permission', async () => {
    await provide(['chromium'], ['nats-server'], ['rg'], ['apt-get', INSTALLER]);
    // User ID 0 is root, so `apt-get` can be called directly; this test provides no `sudo`.
    vi.spyOn(process, 'getuid').mockReturnValue(0);
    const log = vi.spyOn(console, 'log').mockImplementation(() => {});
    const missing = findMissingPrograms(options);
    expect(titlesOf(missing)).toEqual(['git']);
    installPrograms(missing, options);
    expect(await readFile(join(folder, 'asked'), 'utf8')).toMatch(/^install -y .*git\n$/);
    expect(log.mock.calls).toEqual([['Installing git with apt-get.']]);
    expect(findMissingPrograms(options)).toEqual([]);
  });

  it('are listed with the command that installs them if the user isn’t allowed to install software', async () => {
    await provide(
      ['chromium'],
      ['nats-server'],
      ['rg'],
      ['apt-get', INSTALLER],
      ['sudo', 'exit 1'],
    );
    vi.spyOn(process, 'getuid').mockReturnValue(1000);
    expect(() => installPrograms(findMissingPrograms(options), options)).toThrow(
      /^Missing: git\.\nInstall with: sudo apt-get install .*git$/,
    );
  });

  it('are installed with Homebrew on a Mac, even if it is not in PATH', async () => {
    vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
    vi.spyOn(console, 'log').mockImplementation(() => {});
    await provide(['chromium'], ['nats-server'], ['rg']);
    const install = () => installPrograms(findMissingPrograms(options), options);
    expect(install).toThrow(/^Missing: git\.\nInstall Homebrew .+, then try again\.$/m);

    // This `brew` does something only if PATH ends with `/opt/homebrew/bin`. If the setup script
    // didn't append that folder, `asked` wouldn't be written and reading it would fail.
    await provide(['brew', `case "$PATH" in *:/opt/homebrew/bin) ${INSTALLER}\nesac`]);
    install();
    expect(await readFile(join(folder, 'asked'), 'utf8')).toBe('install git\n');
  });

  it('cause a message instead of an error if they are optional', async () => {
    await provide(['git'], ['chromium'], ['nats-server'], ['rg']);
    // `provide` adds `gh` in each call, so it has to be removed afterwards.
    await rm(join(folder, 'gh'));
    const missing = findMissingPrograms(options);
    expect(titlesOf(missing)).toEqual(['GitHub CLI (gh)']);
    const log = vi.spyOn(console, 'log').mockImplementation(() => {});
    installPrograms(missing, options);
    expect(log.mock.calls).toEqual([
      [expect.stringMatching(/^Missing: GitHub CLI \(gh\)\. Install .+$/)],
    ]);
  });

  it('do not include a program whose path is set in an environment variable', async () => {
    await provide(['git'], ['nats-server'], ['rg']);
    // Must come after `provide`, which sets the same variable.
    vi.stubEnv('VOSTREL_CHROMIUM', '/opt/browser');
    expect(findMissingPrograms(options)).toEqual([]);
  });
});
