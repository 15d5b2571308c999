/*
 * These tests start real shell commands through `ShellCommands` and check what can be observed
 * from outside: the emitted events, the summary, the saved log file and the environment that the
 * command sees. Each test gets a new temporary folder, which serves as the working folder and
 * holds the output folder. The event stream's redactor replaces `sk-secret`, so a test can tell
 * whether text went through it. A test has to await `task.ended` before it reads final results.
 */
import { mkdtemp, readFile, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { removeFolderWithRetries } from '../../../base/node/remove-folder-fixture';
import { eventually } from '../../../tests/eventually';
import { EventStream } from '../event-stream';
import { ShellCommands } from './shell-commands';

let folder: string;
let receivedEvents: Record<string, unknown>[];
let tasks: ShellCommands;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'project-tasks-'));
  const events = new EventStream((text) => text.replaceAll('sk-secret', '[redacted]'));
  receivedEvents = [];
  events.watch((event) => receivedEvents.push(event));
  // The output folder isn't created here, so that a test can put something else at its path.
  tasks = new ShellCommands(events, join(folder, 'output'));
});
afterEach(() => removeFolderWithRetries(folder));

const request = (command: string) => ({ command, description: '', folder, conversationId: 'c1' });

it('the progress of a background task is reported without the secrets in its output', async () => {
  // The command waits for the file `heard`, because output that is still waiting in the reporter
  // is discarded when the task ends.
  const wait = 'until [ -e heard ]; do sleep 0.05; done';
  // The `sleep` outlives the shell that started it. This separates the exit of the shell, reported
  // as `statusChanged`, from the end of the whole task, reported as `terminal`.
  const task = tasks.runInBackground(request(`echo key=sk-secret; ${wait}; (sleep 60 &)`));
  // Output is reported only while there are subscriptions. This is set before the first output can
  // arrive, because nothing is awaited in between.
  task.subscriptions = 1;
  await eventually(() => expect(receivedEvents).toHaveLength(2));
  await writeFile(join(folder, 'heard'), '');
  await task.ended;
  const events = receivedEvents.map(({ event }) => (event as { event: { $case: string } }).event);
  expect(events).toMatchObject([
    { $case: 'started', started: { task: { status: 'running' } } },
    { outputAppended: { chunk: Buffer.from('key=[redacted]\n').toString('base64') } },
    { statusChanged: { task: { status: 'completed', hasExitCode: true } } },
    { terminal: { task: { status: 'completed', output: 'key=[redacted]\n' } } },
  ]);
});

it('the whole output of a command is saved to a file if it is long', async () => {
  const line = 'a line with sk-secret in it';
  const task = tasks.run(request(`for n in $(seq 20000); do echo "$n ${line}"; done`));
  await task.ended;
  const { persistedOutputPath, persistedOutputSize, outputTruncated } = task.summary();
  expect(outputTruncated).toBe(true);
  const saved = await readFile(persistedOutputPath, 'utf8');
  // The size in bytes can be compared with the string length because the output is plain ASCII.
  expect(persistedOutputSize).toBe(saved.length);
  // The one remaining entry is the empty string after the final line break, which also makes
  // 20,001 entries out of 20,000 lines.
  expect(saved.split('\n').filter((each) => !each.endsWith('with [redacted] in it'))).toEqual(['']);
  expect(saved.split('\n')).toHaveLength(20_001);
  // The mask removes the file type from the mode, which leaves the permissions: read and write for
  // the owner, nothing for others.
  expect((await stat(persistedOutputPath)).mode & 0o777).toBe(0o600);
});

it('a command runs even if its output cannot be saved, and the reason is reported', async () => {
  await writeFile(join(folder, 'output'), 'a file where the folder should be');
  // A background task is used because it saves even this short output to a file.
  const task = tasks.runInBackground(request('echo done'));
  await task.ended;
  expect(task.summary()).toMatchObject({ output: 'done\n', persistedOutputPath: '' });
  expect(task.output.file?.failure).toMatch(/EEXIST|ENOTDIR/);
});

it('commands run in the user’s environment, without the application’s own variables', async () => {
  vi.stubEnv('VOSTREL_SIDECAR_SOCKET_PATH', '/run/socket');
  vi.stubEnv('VOSTREL_GOOGLE_DRIVE_OAUTH_CLIENT_SECRET', 'secret');
  vi.stubEnv('VOSTREL_GIT_BIN', '/opt/found/git');
  vi.stubEnv('PROJECT_TOKEN', 'for the project');
  vi.stubEnv('GIT_CONFIG_COUNT', '1');
  vi.stubEnv('GIT_CONFIG_KEY_0', 'user.test');
  vi.stubEnv('GIT_CONFIG_VALUE_0', 'own');
  const task = tasks.run(request('env; git config gc.autoDetach; git config user.test'));
  await task.ended;
  // This comes before the expectations, so that one that fails doesn't leave the variables set for
  // other tests.
  vi.unstubAllEnvs();
  expect(task.output.printed.text).toContain('PROJECT_TOKEN=for the project');
  // The last two lines are the answers of `git config`: a setting that was added for the command,
  // and the user's own one, which must survive the addition.
  expect(task.output.printed.text).toMatch(/\nfalse\nown\n$/);
  expect(task.output.printed.text).toMatch(/^PATH=.*:\/opt\/found$/m);
  expect(task.output.printed.text).not.toMatch(/SOCKET_PATH|CLIENT_SECRET/);
});
