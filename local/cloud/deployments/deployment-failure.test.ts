import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { DISK_FULL, describeDeploymentFailure } from './deployment-failure';

function folderWith(files: Record<string, string>): string {
  const folder = mkdtempSync(join(tmpdir(), 'failed-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text);
  return folder;
}

it.each([
  [new Error('npm install ended with exit code 1.'), 'ENOSPC: no space left on device', DISK_FULL],
  [new Error('write error: No space left on device'), '', DISK_FULL],
  [
    new Error('npm run build ended with exit code 1.'),
    'ENOSPC: System limit for number of file watchers reached',
    'npm run build ended with exit code 1.',
  ],
  [
    new Error('npm install ended with exit code 127.'),
    '$ npm install\n/bin/sh: 1: npm: not found\n',
    'npm is not installed. Install it, then publish again.',
  ],
  [new Error('No such module.'), 'Done.', 'No such module.'],
  [
    new Error('The app ended before it responded. See the log for details.'),
    "$ npm run build\nError: only a warning\n$ node .\nError: Cannot find module 'tea'\n    at x\n",
    "The app ended before it responded. Error: Cannot find module 'tea'.",
  ],
  [
    new Error('npm run build ended with exit code 2: a.ts(1,1): error TS2304: Cannot find x.'),
    "npm warn EBADENGINE   required: { node: '>=200' },",
    'npm run build ended with exit code 2: a.ts(1,1): error TS2304: Cannot find x.',
  ],
])('describes the failure for the user: %s', async (error, log, text) => {
  const failed = { folder: folderWith({}), log, given: [], live: null };
  expect(await describeDeploymentFailure(error, failed)).toBe(text);
});

const ENDED = 'The app ended before it responded. See the log for details.';

it.each([
  [
    '',
    'OpenAIError: Missing credentials. Set the `OPENAI_API_KEY` or `OPENAI_ADMIN_KEY` environment variable.',
    '“OPENAI_API_KEY=”',
  ],
  [
    'if (!process.env.DB) stop()\nuse(process.env.SHOP_ID)',
    'Error: SHOP_ID is not set',
    'SHOP_ID=',
  ],
  [
    'new Stripe(process.env.STRIPE_KEY); use(process.env.GREETING, process.env.GIVEN_KEY)',
    'Error: Neither apiKey nor config.authenticator provided',
    '“STRIPE_KEY=” to the file .env.example',
  ],
  ['use(process.env.API_KEY)', 'SyntaxError: Unexpected token', null],
  ['', "Error [ERR_MODULE_NOT_FOUND]: Cannot find package 'x'", null],
])('suggests the missing variable for the code %j and the error %j', async (code, words, named) => {
  const folder = folderWith({ 'server.js': code });
  const failed = { folder, log: `${words}\n    at x\n`, given: ['GIVEN_KEY'], live: null };
  const text = await describeDeploymentFailure(new Error(ENDED), failed);
  if (named) expect(text).toContain(named);
  else expect(text).toBe(ENDED);
  expect(text).not.toMatch(/GIVEN_KEY|GREETING|ADMIN/);
});

it.each([
  ['>=200', '', 'Node.js 200 or newer'],
  [
    '>=18',
    "npm warn EBADENGINE   required: { node: '^18 || >=201.2.0' },",
    'Node.js 201.2 or newer',
  ],
  ['>=18', "npm warn EBADENGINE   required: { node: '>=18' },", null],
])(
  'if an app requires Node.js %s and its log contains %j, the error recommends: %s',
  async (node, log, named) => {
    const folder = folderWith({ 'package.json': JSON.stringify({ engines: { node } }) });
    const failed = { folder, log, given: [], live: null };
    const text = await describeDeploymentFailure(new Error(ENDED), failed);
    if (named) expect(text).toContain(named);
    else expect(text).toBe(ENDED);
    const live = { folder, log };
    expect(await describeDeploymentFailure(new Error(ENDED), { ...failed, live })).toBe(ENDED);
  },
);

it.each([
  ['sqlite.js', "require('node:sqlite')", 'Node.js 22.13 or newer'],
  ['module.ts', "import 'node:fs'; const port: number = 1", 'Node.js 22.18 or newer'],
  ['script.ts', "require('node:fs'); const port: number = 1", 'Node.js 22.18 or newer'],
])('suggests a newer Node.js if the installed one cannot run %s', async (name, code, needed) => {
  const folder = folderWith({ [name]: code });
  const { status, stderr } = spawnSync('node', [join(folder, name)], { encoding: 'utf8' });
  const failed = { folder, log: stderr, given: [], live: null };
  const text = await describeDeploymentFailure(new Error(ENDED), failed);
  if (status === 0) expect(text).toBe(ENDED);
  else expect(text).toContain(needed);
});

it.each([
  ["Error: ENOENT: no such file or directory, scandir '@/public'", '“public”'],
  ["Error: ENOENT: no such file or directory, open 'data/guests/ann'", '“data/guests”'],
  ['node: .env: not found', 'The "start" script uses .env, but Vostrel doesn’t publish that file.'],
  ["Error: ENOENT: no such file or directory, open '/etc/own'", null],
])(
  'the explanation of the deployment error %s names the missing file if the file belongs to the project',
  async (words, named) => {
    const folder = folderWith({});
    mkdirSync(join(folder, 'data'));
    const log = words.replace('@', folder);
    const failed = { folder, log, given: [], live: null };
    const text = await describeDeploymentFailure(new Error(ENDED), failed);
    if (named) expect(text).toContain(named);
    else expect(text).toBe(ENDED);
  },
);

it('the user is told how to build a program that the start script needs', async () => {
  const manifest = { devDependencies: { typescript: '5' }, engines: { node: '>=200' } };
  const folder = folderWith({ 'package.json': JSON.stringify(manifest) });
  const { stderr } = spawnSync('node', ['lib/'], { cwd: folder, encoding: 'utf8' });
  const failed = { folder, log: stderr, given: [], live: null };
  const text = await describeDeploymentFailure(new Error(ENDED), failed);
  expect(text).toContain('“lib” must be built first. Add "build": "tsc"');
});

it('the user is told how to start a program that the build puts into the folder "build"', async () => {
  const folder = folderWith({
    'package.json': '{"type":"module","scripts":{"build":"node ace build"}}',
  });
  mkdirSync(join(folder, 'build/bin'), { recursive: true });
  writeFileSync(join(folder, 'build/bin/server.js'), '');
  const { stderr } = spawnSync('node', ['bin/server.js'], { cwd: folder, encoding: 'utf8' });
  const failed = { folder, log: stderr, given: [], live: null };
  const text = await describeDeploymentFailure(new Error(ENDED), failed);
  expect(text).toContain('change the "start" script to "cd build && node bin/server.js"');
});

it('if the published page stays empty because an environment variable is missing, the error message names the variable', async () => {
  const folder = folderWith({ 'main.js': 'createClient(import.meta.env.VITE_SUPABASE_URL)' });
  const failed = { folder, log: 'Error: API_TOKEN is missing', given: [], live: null };
  const error = new Error('The app’s first page is empty. Error: supabaseUrl is required.');
  expect(await describeDeploymentFailure(error, failed)).toContain(
    `${error.message} The app seems to need an environment variable. Add “VITE_SUPABASE_URL=”`,
  );
});
