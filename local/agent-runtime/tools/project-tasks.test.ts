/*
 * Runs real shell commands through `ProjectTasks` and checks what leaves it: the events of a
 * background task, and the environment that a command sees.
 */
import { tmpdir } from 'node:os';
import { expect, it, vi } from 'vitest';
import { EventStream } from '../event-stream';
import { ProjectTasks } from './project-tasks';

it('sends the output of a background task as it comes, without the secrets in it', async () => {
  const events = new EventStream((text) => text.replaceAll('sk-secret', '[redacted]'));
  const heard: string[] = [];
  events.watch((event) => heard.push(JSON.stringify(event)));
  const task = new ProjectTasks(events).runInBackground({
    command: 'echo key=sk-secret',
    description: '',
    folder: tmpdir(),
    conversationId: 'c1',
  });
  // Output is sent only while somebody subscribes. This line runs before the first output can
  // arrive, so no chunk is lost.
  task.subscriptions = 1;
  await task.ended;
  const chunks = heard.flatMap((text) => /"chunk":"([^"]+)"/.exec(text)?.[1] ?? []);
  expect(chunks.map((chunk) => Buffer.from(chunk, 'base64').toString())).toEqual([
    'key=[redacted]\n',
  ]);
  // Covers the other events too, since their task summary contains the command, which has the
  // secret in it.
  expect(heard.join()).not.toContain('sk-secret');
});

it('gives commands the environment without what belongs to the application', async () => {
  vi.stubEnv('VOSTREL_SIDECAR_SOCKET_PATH', '/run/socket');
  vi.stubEnv('VOSTREL_GOOGLE_DRIVE_OAUTH_CLIENT_SECRET', 'secret');
  vi.stubEnv('PROJECT_TOKEN', 'for the project');
  const tasks = new ProjectTasks(new EventStream((text) => text));
  const request = { command: 'env', description: '', folder: tmpdir(), conversationId: 'c1' };
  const task = tasks.run(request);
  await task.ended;
  vi.unstubAllEnvs();
  // Variables of the user's project must still reach the command.
  expect(task.output.text).toContain('PROJECT_TOKEN=for the project');
  expect(task.output.text).not.toMatch(/SOCKET_PATH|CLIENT_SECRET/);
});
