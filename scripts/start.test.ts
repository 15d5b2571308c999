/*
 * Runs the real start script as a child process, with a small program in place of the application.
 * The program sends its lines over the IPC channel, the start script prints them, and the tests
 * read them from its output in that order. Whatever the program writes to its own output goes to
 * the log file instead. The temporary folder is the build output, the state folder and the working
 * directory at once, unless a test passes another state folder.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';

const BY_NODE = [process.execPath, join(import.meta.dirname, 'start.mjs')];
/**
 * The child's working directory is the temporary folder, so npm needs `--prefix` to find the
 * project. `--silent` keeps npm's own lines out of the output that `start` compares, and `--`
 * passes the link on to the script.
 */
const BY_NPM = ['npm', '--prefix', process.cwd(), 'start', '--silent', '--'];

let folder: string;
let script: ChildProcess;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'start-'));
  await mkdir(join(folder, 'main'));
});

afterEach(async () => {
  script.kill('SIGKILL');
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true });
});

function runScript(stateFolder = folder, [program = '', ...words] = BY_NODE): void {
  script = spawn(program, [...words, 'vostrel-dev://link'], {
    cwd: folder,
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      ...process.env,
      VOSTREL_OUTPUT_FOLDER: folder,
      XDG_STATE_HOME: stateFolder,
      // If this address is set, the start script doesn't start the local cloud service.
      VOSTREL_API_URL: 'http://127.0.0.1:1',
    },
  });
}

/**
 * Runs the start script with this program in place of the application, and waits until the build has finished. Returns
 * a function that reads the next line of the script's output.
 */
async function start(program: string, command = BY_NODE) {
  // Because the command line contains a link, the start script first runs the program just to hand
  // the link over. Exit code 0 would mean that the link was taken, and the script would end. The
  // restart code makes it go on to the build, and isn't reported as a failure on stderr.
  await writeFile(
    join(folder, 'main', 'main.cjs'),
    `
    if (process.env.VOSTREL_HAND_OVER_ONLY) process.exit(Number(process.env.VOSTREL_RESTART_EXIT_CODE));
    const tell = (line) => process.send({ line });
    ${program}`,
  );
  runScript(folder, command);
  const lines = createInterface({ input: script.stdout as NodeJS.ReadableStream });
  const iterator = lines[Symbol.asyncIterator]();
  const line = async () => (await iterator.next()).value;
  expect(await line()).toBe('Building Vostrel.');
  const next = await line();
  // The message about the window doesn't appear in every run, so one more line is read only if it
  // was there.
  const isWindowBuilt = next?.startsWith('Building the window.');
  expect(isWindowBuilt ? await line() : next).toBe('Starting Vostrel.');
  return line;
}

it('Ctrl-C asks the application to quit only once, and the start script ends with the application’s exit code', async () => {
  // The second SIGINT arrives within 500 ms and must be ignored; otherwise the program would be
  // killed and the exit code would be 1 instead of 3. The delay of 100 ms keeps the program alive
  // long enough for that. A line "interrupted" would show that SIGINT had reached the program.
  const line = await start(`
    process.on('SIGINT', () => tell('interrupted'));
    process.on('SIGTERM', () => {
      tell('asked to quit');
      setTimeout(() => process.exit(3), 100);
    });
    setInterval(() => {}, 1000);
    tell([process.argv[2], process.env.VOSTREL_RUN_MODE].join(' '));`);
  expect(await line()).toBe('vostrel-dev://link production');
  script.kill('SIGINT');
  script.kill('SIGINT');
  expect(await line()).toBe('asked to quit');
  expect(await once(script, 'exit')).toEqual([3, null]);
});

it('the application runs in its own folder, so that it doesn’t read settings from the folder in which a link was opened', async () => {
  const line = await start('tell(process.cwd());');
  expect(await line()).toBe(process.cwd());
  expect(await once(script, 'exit')).toEqual([0, null]);
});

it('when the application restarts itself, the start script doesn’t open the link from the original command line again', async () => {
  // The file `mark` tells the second run from the first. The run that hands the link over ends
  // before this code, so it doesn't count.
  const line = await start(`
    const { existsSync, writeFileSync } = require('node:fs');
    const mark = ${JSON.stringify(join(folder, 'mark'))};
    const isSecond = existsSync(mark);
    writeFileSync(mark, '');
    tell([isSecond ? 'second' : 'first', ...process.argv.slice(2)].join(' '));
    process.exit(isSecond ? 0 : Number(process.env.VOSTREL_RESTART_EXIT_CODE));`);
  expect([await line(), await line()]).toEqual(['first vostrel-dev://link', 'second']);
  expect(await once(script, 'exit')).toEqual([0, null]);
});

it('the start script removes the environment variables and PATH entries that npm has added', async () => {
  const settings = join(folder, 'npmrc');
  // npm passes this setting to its scripts as `npm_config_save_exact`, which must disappear. The
  // two variables stubbed below were set before npm started, so they must remain.
  await writeFile(settings, 'save-exact = true\n');
  vi.stubEnv('npm_config_userconfig', settings);
  vi.stubEnv('npm_config_fetch_retries', '7');
  // Simulates that another npm script has started this one, and has added npm's folders to PATH.
  const path = `/other/node_modules/.bin:/npm/node-gyp-bin:/own/programs:${process.env.PATH}`;
  vi.stubEnv('PATH', path);
  const line = await start(
    `
    tell(process.env.PATH.split(':')[0]);
    const settings = ['fetch_retries', 'userconfig', 'save_exact', 'prefix', 'user_agent'];
    tell(settings.filter((name) => process.env['npm_config_' + name]).join());`,
    BY_NPM,
  );
  expect([await line(), await line()]).toEqual(['/own/programs', 'fetch_retries,userconfig']);
  expect(await once(script, 'exit')).toEqual([0, null]);
});

it('the start script removes the variable npm_config_prefix if its value comes from npm’s built-in settings', async () => {
  vi.stubEnv('npm_lifecycle_event', 'start');
  vi.stubEnv('npm_execpath', join(folder, 'npm/bin/npm-cli.js'));
  vi.stubEnv('npm_config_prefix', '/opt/npm');
  // npm's built-in settings are in `npmrc` in npm's own folder, two levels above the path in
  // `npm_execpath`. The variable is removed because its value equals the `prefix` there.
  await mkdir(join(folder, 'npm'));
  await writeFile(join(folder, 'npm/npmrc'), 'prefix=/opt/npm\n');
  const line = await start(`tell('prefix: ' + process.env.npm_config_prefix);`);
  expect(await line()).toBe('prefix: undefined');
});

it('if the application fails, the start script prints its error message and the path of the log file', async () => {
  const line = await start(`
    console.error('The details.');
    tell('Vostrel could not start.');
    process.exitCode = 1;`);
  // Resolves when stderr closes, so awaiting it later also waits for the script to end.
  const errors = text(script.stderr as Readable);
  expect(await line()).toBe('Vostrel could not start.');
  const log = /^Vostrel exited with code 1\. See the log: (.*)\n$/.exec(await errors)?.[1];
  expect(await readFile(log ?? '', 'utf8')).toBe('The details.\n');
});

it('the start script prints a single line with the path when the log file can’t be created', async () => {
  // A file used as the state folder makes creating a folder below it fail with ENOTDIR. It is also
  // the application's entry, so the script tries to hand the link over, and opens the log before
  // it builds anything.
  const taken = join(folder, 'main', 'main.cjs');
  await writeFile(taken, '');
  runScript(taken);
  expect(await text(script.stderr as Readable)).toBe(
    `Vostrel can’t write to ${taken}/vostrel/application.log (ENOTDIR). Make it writable, or set HOME to another folder, then start Vostrel again.\n`,
  );
});
