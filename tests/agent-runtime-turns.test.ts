/*
 * Tests whole turns of the agent runtime, which runs as its own process between a simulated cloud
 * service and the test, which acts as the desktop application. Each test gets a new project
 * folder, service and runtime; prompts contain one command per line for the built-in rule-based
 * model, so no provider is needed. `runtime.submit` only hands a prompt over, and
 * `service.waitForTurnEnd` returns the final report, which `blocks`, `calls` and `answer` take
 * apart. Permission questions, desktop tools and task output arrive as `runtime.events`, and the
 * test replies with `runtime.call`.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, realpath, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import type { TurnReport } from '../local/runtime-link';
import {
  ACCESS_TOKEN,
  RUNTIME_PROGRAM,
  SimulatedCloudService,
  StartedRuntime,
} from './agent-runtime-fixture';
import { eventually } from './eventually';
import { isAlive } from './find-processes';

let service: SimulatedCloudService;
let runtime: StartedRuntime;
let project: string;

beforeEach(async () => {
  // The temporary folder can lie behind a symbolic link. Resolving it here gives the path that
  // `pwd` and the runtime report, which some tests compare as text.
  project = await realpath(await mkdtemp(join(tmpdir(), 'agent-project-')));
  service = new SimulatedCloudService();
  await service.start();
  service.conversations.set('c1', { folder: project });
  runtime = await StartedRuntime.start();
  // Only this folder is registered, and no provider key is passed. The first decides where tools
  // may work, the second lets the rule-based model answer.
  await runtime.configure(service, { paths: [project] });
});
afterEach(async () => {
  await runtime.stop();
  await service.stop();
  await removeFolderWithRetries(project);
});

/**
 * The fields of a displayed tool call that these tests look at. The optional ones are absent in
 * many states, for example `status_text` once a permission has been given.
 */
interface ShownCall {
  tool_name: string;
  status: string;
  status_text?: string;
  raw_error_excerpt?: string;
}

interface ShownBlock {
  kind: string;
  status: string;
  data?: { content?: string; ref?: Record<string, unknown> };
  groups?: { tool_calls: ShownCall[] }[];
}

/**
 * The cast isn't checked at run time: a field that a block doesn't have is simply `undefined`,
 * which is why the helpers below supply defaults.
 */
const blocks = (report: TurnReport) =>
  report.units.map(({ data }) => data as unknown as ShownBlock);
/**
 * Lists the calls of all blocks in the order of display. Blocks without groups, such as the final
 * text or the diff, contribute nothing.
 */
const calls = (report: TurnReport) =>
  blocks(report).flatMap(({ groups = [] }) => groups.flatMap(({ tool_calls }) => tool_calls));
/**
 * Takes the last text block, and gives an empty string if a turn has none, so that a comparison
 * fails with a readable message.
 */
const answer = (report: TurnReport) =>
  blocks(report).findLast(({ kind }) => kind === 'markdown')?.data?.content ?? '';

/**
 * Waits until `count` processes have each written their number on a line of the file. A file that
 * is missing or too short makes the callback fail, and `eventually` tries again.
 */
async function pidsIn(file: string, count: number): Promise<number[]> {
  return await eventually(async () => {
    const pids = (await readFile(join(project, file), 'utf8')).trim().split('\n').map(Number);
    expect(pids).toHaveLength(count);
    // Fails while the file is still empty, because `Number('')` is 0. `eventually` then reads the file again.
    expect(pids).not.toContain(0);
    return pids;
  });
}

describe('a turn', () => {
  it('executes several instructions, reports its steps and answers', async () => {
    const receipt = await runtime.submit(
      'c1',
      'm1',
      'write notes/a.txt: hello\nedit notes/a.txt: hello => bye\nrun cat notes/a.txt; exit 3\nsearch bye',
    );
    expect(receipt).toMatchObject({
      status: 'accepted',
      commandId: 'm1',
      actorSequence: 1,
      messageId: 'user-1',
      assistantMessageId: 'assistant-1',
    });
    const report = await service.waitForTurnEnd('m1');
    expect(report.status).toBe('completed');
    expect(await readFile(join(project, 'notes/a.txt'), 'utf8')).toBe('bye\n');
    // `exit 3` doesn't make the call fail: the status says that the tool has run, and the exit
    // code is part of its result. The search after it must still run.
    expect(calls(report).map(({ tool_name, status }) => [tool_name, status])).toEqual([
      ['write_file', 'completed'],
      ['edit_file', 'completed'],
      ['project_shell', 'completed'],
      ['search_code', 'completed'],
    ]);
    expect(answer(report)).toContain('Exit code 3.');
    expect(answer(report)).toContain('notes/a.txt:1:bye');
    // The file was created and edited in the same turn. Compared with the state before the turn,
    // that is one added line and none removed, and undoing it means deleting the file.
    expect(blocks(report).at(-1)).toMatchObject({
      kind: 'diff',
      data: {
        file_diffs: [{ path: 'notes/a.txt', additions: 1, deletions: 0 }],
        undo_manifest: [{ path: 'notes/a.txt', baseline: 'did_not_exist' }],
      },
    });

    expect(service.reports[0]).toMatchObject({ revision: 1, status: 'streaming', units: [] });
    // `answer.replace` discards the text streamed so far and is marked with a null character here.
    // From “ab”, a replacement and “c”, this makes “ab\0c”, whose last part “c” is the text the
    // user ends up with.
    const streamed = service.events.flatMap((event) =>
      event.type === 'answer.replace' ? '\0' : event.type === 'answer.delta' ? event.content : [],
    );
    expect(streamed.join('').split('\0').at(-1)).toBe(answer(report));
    // The text is streamed through the cloud service alone, so the desktop must not receive it a
    // second time.
    expect(runtime.events.filter(({ type }) => type === 'answer.delta')).toEqual([]);
  });

  it('shows a document only once even if the agent presents it twice', async () => {
    const handOver = (path: string) => `use hand_over_document {"file_path": "${path}"}`;
    // `docs/plan.md` and `./docs/plan.md` name the same file, so they must lead to one document.
    // The third path, added below, leaves the project and has to fail.
    const prompt = [
      'write docs/plan.md: # Plan',
      handOver('docs/plan.md'),
      handOver('./docs/plan.md'),
    ];
    await runtime.submit('c1', 'm1', [...prompt, handOver('../secret.md')].join('\n'));
    const report = await service.waitForTurnEnd('m1');
    // “# Plan” has six characters, and writing adds a line break, which makes a size of 7.
    const document = { path: 'docs/plan.md', title: 'plan.md', size: 7 };
    expect(blocks(report).filter(({ kind }) => kind === 'artifact')).toMatchObject([
      { scope: 'final', data: document },
    ]);
    expect(calls(report).at(-1)).toMatchObject({ status: 'failed' });
    await eventually(async () =>
      expect(service.events.filter(({ type }) => type === 'workflow_event')).toMatchObject([
        { event_name: 'completed', data: { final_artifact: document } },
      ]),
    );
  });

  it('runs only once, however often its prompt is submitted', async () => {
    const submit = () => runtime.submit('c1', 'm1', 'run echo x >> count.txt');
    // Three submissions at the same moment, and a fourth after the turn has ended, must all get
    // the same receipt as the one that started the turn.
    const receipts = await Promise.all([submit(), submit(), submit()]);
    await service.waitForTurnEnd('m1');
    receipts.push(await submit());
    expect(new Set(receipts.map((receipt) => JSON.stringify(receipt))).size).toBe(1);
    // Gives an unwanted second run time to leave its line in the file.
    await sleep(200);
    expect(await readFile(join(project, 'count.txt'), 'utf8')).toBe('x\n');
  });

  it('explains the available commands if a prompt for the built-in rule-based model contains no command', async () => {
    await runtime.submit('c1', 'm1', 'Hello!');
    expect(answer(await service.waitForTurnEnd('m1'))).toMatch(/API key[\s\S]*run COMMAND/);
  });

  it('starts although the cloud service fails temporarily, but not if it refuses the request', async () => {
    service.conversations.set('c1', { folder: project, failures: [503, 0] });
    await runtime.submit('c1', 'm1', 'write a.txt: hello');
    expect((await service.waitForTurnEnd('m1')).status).toBe('completed');
    // Unlike the 503 above, a 403 is a refusal that waiting wouldn't change, so the turn fails
    // with an error code.
    service.conversations.set('c1', { folder: project, failures: [403] });
    await runtime.submit('c1', 'm2', 'write a.txt: hello');
    expect((await service.waitForTurnEnd('m2')).error?.code).toBe('runtime_unavailable');
  });

  it("can't use file and shell tools outside the registered folders", async () => {
    // The temporary folder contains the registered project but isn't registered itself. Being a
    // parent of a registered folder must not be enough.
    service.conversations.set('c2', { folder: tmpdir() });
    await runtime.submit('c2', 'm1', 'run touch /tmp/never\nread /etc/hostname');
    const report = await service.waitForTurnEnd('m1');
    expect(calls(report).map(({ status }) => status)).toEqual(['failed', 'failed']);
    expect(answer(report)).toContain('no project folder');
  });

  it("can't access paths outside the project", async () => {
    // By its text, `etc/hostname` lies in the project, but the link leads out of it, so the check
    // has to follow links. The other two paths leave the project by `..` and by being absolute.
    await symlink('/etc', join(project, 'etc'));
    await runtime.submit('c1', 'm1', 'read etc/hostname\nwrite ../x.txt: no\nread /etc/hostname');
    const report = await service.waitForTurnEnd('m1');
    expect(calls(report).map(({ raw_error_excerpt }) => raw_error_excerpt)).toEqual([
      'etc/hostname is outside the project.',
      '../x.txt is outside the project.',
      '/etc/hostname is outside the project.',
    ]);
  });

  it('follows a message that the user sends during the turn, starting with the next step', async () => {
    await runtime.submit('c1', 'm1', 'run until test -e go; do sleep 0.05; done');
    // The first report has no steps yet, so a second one shows that the turn is under way.
    await eventually(() => expect(service.reports.length).toBeGreaterThan(1));
    const steering = {
      command_id: 's1',
      conversation_id: 'c1',
      kind: 'interrupt' as const,
      author_id: 'user-1',
      content: 'write steered.txt: yes',
      created_at: new Date().toISOString(),
      metadata: {},
    };
    service.send({
      type: 'turn.steer',
      conversation_id: 'c1',
      command_id: 'm1',
      command: steering,
    });
    await service.waitForDelivery();
    // Ends the shell command only after the message has been delivered, so that the next step can
    // already take it into account.
    await writeFile(join(project, 'go'), '');
    const report = await service.waitForTurnEnd('m1');
    // The steering message stands between the steps before and after it, so it splits the trace
    // into two blocks.
    expect(blocks(report).map(({ kind }) => kind)).toEqual([
      'assistant_trace',
      'user_steer',
      'assistant_trace',
      'markdown',
      'diff',
    ]);
    expect(await readFile(join(project, 'steered.txt'), 'utf8')).toBe('yes\n');
    expect(service.received).toContainEqual(
      expect.objectContaining({ type: 'turn.steered', steering_command_id: 's1' }),
    );
  });

  it('continues after a lost connection to the cloud service', async () => {
    await runtime.submit('c1', 'm1', 'run until test -e go; do sleep 0.05; done');
    await eventually(() => expect(service.reports.length).toBeGreaterThan(1));
    // The turn has to go on without a connection. On registering again, the runtime names the
    // turns it is still running, so that the service can tell that m1 isn't lost.
    service.dropLink();
    await writeFile(join(project, 'go'), '');
    expect((await service.waitForTurnEnd('m1')).status).toBe('completed');
    const registrations = service.received.filter(({ type }) => type === 'register');
    expect(registrations.at(-1)).toMatchObject({
      running: [{ conversation_id: 'c1', command_id: 'm1' }],
    });
  });
});

describe('the agent runtime', () => {
  // Starts three processes that are hard to end together: the shell itself, a child that ignores
  // SIGTERM, and one that `setsid` puts into its own session, where a signal to the shell's
  // process group doesn't reach it. Each writes its number to `pids`; the first uses `>` to create
  // the file, the others append. Joining with semicolons would leave `& ;`, which is a syntax
  // error in sh, so that semicolon is removed again.
  const command = [
    'echo $$ > pids',
    'sh -c \'trap "" TERM; echo $$ >> pids; while :; do sleep 0.05; done\' &',
    "(setsid sh -c 'echo $$ >> pids; exec sleep 60' &)",
    'wait',
  ]
    .join(' ; ')
    .replaceAll('& ;', '&');

  it.each([
    [
      'the desktop',
      () =>
        runtime.call('cancelConversation', {
          conversationId: 'c1',
          targetCommandId: '',
        }),
    ],
    [
      'the cloud service',
      async () =>
        service.send({
          type: 'turn.stop',
          conversation_id: 'c1',
          command_id: 'm1',
          reason: 'canceled',
        }),
    ],
  ])('ends all processes of a turn that %s stops', async (_, stop) => {
    await runtime.submit('c1', 'm1', `run ${command}`);
    const pids = await pidsIn('pids', 3);
    // Without this check, processes that never ran would also count as ended below.
    expect(pids.map(isAlive)).toEqual([true, true, true]);
    await stop();
    await eventually(() => expect(pids.map(isAlive)).toEqual([false, false, false]));
    const report = await service.waitForTurnEnd('m1');
    expect(report.status).toBe('canceled');
    expect(calls(report)[0]?.status).toBe('canceled');
  });

  it('ends when the process that started it is killed', async () => {
    const socketPath = join(project, 'other.sock');
    // The shell passes RUNTIME_PROGRAM to the command as `$0`, prints the number of the runtime,
    // and stays its parent through `wait`. The runtime's own output is discarded, so that the
    // number is all that can be read from the pipe.
    const starter = spawn(
      'sh',
      ['-c', `"$0" --socket-path "${socketPath}" > /dev/null & echo $!; wait`, RUNTIME_PROGRAM],
      { stdio: ['ignore', 'pipe', 'inherit'] },
    );
    const [line] = await once(starter.stdout, 'data');
    const pid = Number(line);
    // Waits until the runtime is listening, so that the kill hits a running process and not one
    // that is still starting.
    await eventually(() => expect(existsSync(socketPath)).toBe(true));
    starter.kill('SIGKILL');
    await eventually(() => expect(isAlive(pid)).toBe(false));
  });

  it('ends immediately if the process that started it no longer exists', async () => {
    const options = ['--socket-path', join(project, 'other.sock')];
    // 2 ** 30 is above the highest process number that Linux assigns, so the starter named here
    // can't exist.
    const orphan = spawn(process.execPath, [RUNTIME_PROGRAM, ...options], {
      stdio: 'ignore',
      env: { ...process.env, VOSTREL_STARTER_PID: String(2 ** 30) },
    });
    // Code 0 without a signal: the runtime ends of its own accord and doesn't crash.
    expect(await once(orphan, 'exit')).toEqual([0, null]);
  });

  it.each([
    ['is shut down', () => runtime.shutDown()],
    ['is killed', async () => runtime.child.kill('SIGKILL')],
  ])('ends all commands, including background tasks, when it %s', async (_, end) => {
    // Covers both kinds of command: m1 leaves a background task behind, with one process in its
    // own session, and m2 stays in a shell that ignores SIGTERM.
    await runtime.submit(
      'c1',
      'm1',
      "start (setsid sh -c 'echo $$ > one; exec sleep 60' &); sleep 60 & wait",
    );
    await service.waitForTurnEnd('m1');
    await runtime.submit(
      'c1',
      'm2',
      'run true\nrun echo $$ > two; trap "" TERM; sleep 60; sleep 60',
    );
    const pids = [...(await pidsIn('one', 1)), ...(await pidsIn('two', 1))];
    // After a SIGKILL the runtime can't end anything itself, so its commands have to be ended
    // without its help.
    await end();
    await eventually(() =>
      expect([...pids, runtime.child.pid ?? 0].map(isAlive)).toEqual([false, false, false]),
    );
  });
});

describe('a permission request', () => {
  const respond = (requestId: unknown, allowed: boolean, choiceId: string) =>
    runtime.call('respondPermission', {
      requestId: String(requestId),
      allowed,
      reason: '',
      choiceId,
    });

  it('remembers an answer that applies to the whole chat', async () => {
    service.conversations.set('c1', { folder: project, permissionMode: 'ask_first' });
    await runtime.submit('c1', 'm1', 'write a.txt: 1\nwrite b.txt: 2\nrun echo 3 > c.txt');
    const first = await runtime.event('sidecar.permission_request');
    // `{}` matches any object, so a third choice only has to exist.
    expect(first).toMatchObject({
      toolName: 'write_file',
      description: 'Write',
      target: 'a.txt',
      conversationId: 'c1',
      projectPath: project,
      choices: [{ choiceId: 'allow_once' }, { choiceId: 'allow_thread' }, {}],
    });
    expect(existsSync(join(project, 'a.txt'))).toBe(false);
    // The answer covers the second file as well, so b.txt is written without a question. The next
    // question is about the shell command, which the permission for writing doesn't include.
    await respond(first.requestId, true, 'allow_thread');
    const settled = await runtime.event('sidecar.permission_settled');
    expect(settled.requestId).toBe(first.requestId);

    await eventually(() =>
      expect(
        runtime.events.filter(({ type }) => type === 'sidecar.permission_request'),
      ).toHaveLength(2),
    );
    const second = runtime.events.findLast(({ type }) => type === 'sidecar.permission_request');
    expect(second).toMatchObject({ toolName: 'project_shell', command: 'echo 3 > c.txt' });
    await respond(second?.requestId, false, '');
    const report = await service.waitForTurnEnd('m1');
    // A refused step counts as canceled and not as failed, and the turn itself still comes to its
    // end.
    expect(calls(report).map(({ status }) => status)).toEqual([
      'completed',
      'completed',
      'canceled',
    ]);
    expect(['a.txt', 'b.txt', 'c.txt'].map((name) => existsSync(join(project, name)))).toEqual([
      true,
      true,
      false,
    ]);
  });

  it('marks the step as waiting until the user answers', async () => {
    service.conversations.set('c1', { folder: project, permissionMode: 'ask_first' });
    await runtime.submit('c1', 'm1', 'run until [ -e go ]; do sleep 0.1; done');
    // Looks at the newest call in all reports so far, because the same step is reported again
    // whenever its state changes.
    const step = () => service.reports.flatMap(calls).at(-1);
    await eventually(() => expect(step()?.status_text).toBe('Waiting for permission'));
    const { requestId } = await runtime.event('sidecar.permission_request');
    await respond(requestId, true, 'allow_once');
    // After the answer, the waiting text must disappear while the step is still running. The loop
    // ensures this by not ending before `go` exists.
    await eventually(() => expect(step()?.status_text).toBeUndefined());
    expect(step()?.status).toBe('running');
    await writeFile(join(project, 'go'), '');
    await service.waitForTurnEnd('m1');
  });

  it('disappears when the user selects a permission mode that allows the command', async () => {
    // In this mode, writing a file needs no permission but a shell command does, so the only
    // question is about the second step.
    service.conversations.set('c1', { folder: project, permissionMode: 'project_access' });
    await runtime.submit('c1', 'm1', 'write a.txt: 1\nrun echo 3 > c.txt');
    await runtime.event('sidecar.permission_request');
    // Nobody answers the open question here: the new mode alone has to release the step that is
    // waiting.
    await runtime.call('updateConversationPermissionMode', {
      conversationId: 'c1',
      permissionMode: 'full_access',
    });
    await service.waitForTurnEnd('m1');
    expect(existsSync(join(project, 'c.txt'))).toBe(true);
  });
});

describe('a desktop tool', () => {
  // The input schema has flat names such as `locator_kind`, while the request to the desktop has a
  // nested `locator`, so the runtime has to translate between them.
  const additionalTools = [
    {
      name: 'browser_click',
      description: 'Click.',
      owner: 'desktop',
      capability: { type: 'browser', version: 'v2', isolation_mode: 'desktop_owned' },
      input_schema: { type: 'object', properties: { locator_kind: {}, locator_value: {} } },
    },
  ];

  it('runs in the desktop application and returns its result to the agent', async () => {
    await runtime.configure(service, { paths: [project], additionalTools });
    await runtime.submit(
      'c1',
      'm1',
      'use browser_click {"locator_kind": "css", "locator_value": "p"}',
    );
    const request = await runtime.event('sidecar.desktop_tool_request');
    // `"css"` has become the enumeration's name, and values that the model didn't give, such as
    // the left mouse button and `exact`, have been filled in.
    expect(request).toMatchObject({
      toolName: 'browser_click',
      args: {
        conversation_id: 'c1',
        project_path: project,
        button: 'BROWSER_MOUSE_BUTTON_LEFT',
        locator: { kind: 'BROWSER_LOCATOR_KIND_CSS', value: 'p', exact: true },
      },
    });
    // The request ID says which waiting request this completes, and the tool call ID inside the
    // result names the model's call that it answers.
    await runtime.call('completeDesktopTool', {
      requestId: String(request.requestId),
      error: '',
      toolResult: ToolResult.fromJSON({
        toolCallId: request.toolCallId,
        browserClick: { success: true, clicked: true, finalUrl: 'http://localhost/next' },
      }),
    });
    expect(answer(await service.waitForTurnEnd('m1'))).toContain('http://localhost/next');
  });

  it('is canceled when the turn is stopped', async () => {
    await runtime.configure(service, { paths: [project], additionalTools });
    await runtime.submit('c1', 'm1', 'use browser_click {}');
    const request = await runtime.event('sidecar.desktop_tool_request');
    service.send({
      type: 'turn.stop',
      conversation_id: 'c1',
      command_id: 'm1',
      reason: 'canceled',
    });
    // The desktop has to be told, because it might still be working on a request whose result
    // nobody awaits any more.
    expect(await runtime.event('sidecar.desktop_tool_cancelled')).toMatchObject({
      requestId: request.requestId,
      reason: 'cancelled',
    });
    expect((await service.waitForTurnEnd('m1')).status).toBe('canceled');
  });
});

describe("a chat's first change to a file", () => {
  // Collects the errors of all calls and skips calls without one, so an empty list means that
  // every step went well.
  const errors = (report: TurnReport) =>
    calls(report).flatMap(({ raw_error_excerpt }) => raw_error_excerpt ?? []);

  it("is written to the chat's worktree, and not to the project folder", async () => {
    const worktree = join(project, 'worktree');
    await mkdir(worktree);
    // The same text in both folders lets the agent's reading of a.txt hold in the worktree too, so
    // the write there isn't refused.
    for (const folder of [project, worktree]) await writeFile(join(folder, 'a.txt'), 'one\n');
    service.conversations.set('c1', { folder: project, worktree });
    await runtime.submit('c1', 'm1', 'read a.txt\nwrite a.txt: two\nrun pwd > place.txt');
    const report = await service.waitForTurnEnd('m1');
    expect(errors(report)).toEqual([]);
    expect(await readFile(join(project, 'a.txt'), 'utf8')).toBe('one\n');
    expect(await readFile(join(worktree, 'a.txt'), 'utf8')).toBe('two\n');
    // Shell commands that follow the first change must also run in the worktree, not only the file
    // tools.
    expect(await readFile(join(worktree, 'place.txt'), 'utf8')).toBe(`${worktree}\n`);
    expect(blocks(report).at(-1)).toMatchObject({ kind: 'diff' });
  });

  it('is made only after the desktop application has assigned a working folder to the chat', async () => {
    // Neither of these refusals may stop the write in m1, although only the first is marked as
    // retryable.
    const refusals = [
      { message: 'Host runtime is recovering.', retryable: true },
      { message: 'Conversation checkout binding could not be confirmed.', retryable: false },
    ];
    service.conversations.set('c1', { folder: project, refusals });
    await runtime.submit('c1', 'm1', 'write a.txt: one');
    await service.waitForTurnEnd('m1');
    expect(await readFile(join(project, 'a.txt'), 'utf8')).toBe('one\n');

    // This refusal is final, in contrast to the two before it. The agent must be told the reason,
    // and the file must not be written anywhere in the project folder.
    refusals.push({ message: 'The selected checkout changed before coding.', retryable: false });
    await runtime.submit('c1', 'm2', 'write b.txt: two');
    expect(errors(await service.waitForTurnEnd('m2'))).toEqual([
      'Nothing was changed: The selected checkout changed before coding.',
    ]);
    expect(existsSync(join(project, 'b.txt'))).toBe(false);
  });
});

it('background tasks keep running after the turn, and their output can be followed', async () => {
  await runtime.submit('c1', 'm1', 'start while :; do echo tick; sleep 0.2; done');
  await service.waitForTurnEnd('m1');
  const { tasks } = await runtime.call('listBackgroundTasks', {
    projectPath: project,
    conversationId: 'c1',
  });
  expect(tasks).toMatchObject([{ status: 'running', conversationId: 'c1', hasExitCode: false }]);
  const task = { taskId: tasks[0]?.taskId ?? '', conversationId: 'c1' };
  // Output is sent as events only to those who have subscribed to the task, so this comes before
  // waiting for it.
  expect(await runtime.call('subscribeTaskOutput', task)).toEqual({
    subscribed: true,
  });
  // Output arrives encoded in Base64. The pause of 0.2 seconds between the lines makes it possible
  // to find a chunk that holds exactly one of them.
  await eventually(() =>
    expect(runtime.events).toContainEqual({
      type: 'sidecar.task_event',
      event: {
        event: {
          $case: 'outputAppended',
          outputAppended: expect.objectContaining({
            taskId: task.taskId,
            chunk: Buffer.from('tick\n').toString('base64'),
          }),
        },
      },
    }),
  );
  const stopped = await runtime.call('stopBackgroundTask', {
    ...task,
    projectPath: project,
  });
  expect(stopped).toEqual({ stopped: true });
  // The reply confirms that the task was stopped, and the event with its final state can arrive
  // later. `killed` distinguishes this from a task that ended by itself.
  await eventually(() =>
    expect(runtime.events.filter(({ type }) => type === 'sidecar.task_event').at(-1)).toMatchObject(
      { event: { event: { $case: 'terminal', terminal: { task: { status: 'killed' } } } } },
    ),
  );
});

it('the application can load a wireframe that an agent has created', async () => {
  await runtime.submit('c1', 'm1', 'wireframe Sign in: <p>Welcome</p>');
  const ref = blocks(await service.waitForTurnEnd('m1')).find(
    ({ kind }) => kind === 'wireframe_artifact',
  )?.data?.ref;
  expect(ref).toMatchObject({ title: 'Sign in', revision: 1, path: 'wireframes/sign-in.html' });
  // Asks for the file as the application does, with the path and revision that the turn has
  // reported.
  const preview = async (projectPath: string) =>
    await runtime.call('executeTool', {
      toolCallId: 'w1',
      params: {
        $case: 'wireframePreview' as const,
        wireframePreview: {
          projectPath,
          path: String(ref?.path),
          scopeId: '',
          artifactId: '',
          expectedRevision: 1,
          expectedContentHash: '',
        },
      },
    });
  expect(await preview(project)).toMatchObject({
    outcome: { wireframePreview: { success: true, html: '<p>Welcome</p>', ref: { revision: 1 } } },
  });
  // A folder other than the registered project yields a result without content, and not a failed
  // call.
  expect(await preview(tmpdir())).toMatchObject({
    outcome: { wireframePreview: { success: false, html: '' } },
  });
});

it('the agent runtime requests new credentials after the cloud service has rejected them, and never reveals them', async () => {
  // The service now expects another token, and the dropped connection makes the runtime register
  // again with the old one, which is rejected.
  service.acceptedToken = 'the-renewed-access-token';
  service.dropLink();
  const event = await runtime.event('sidecar.backend_auth_required');
  expect(event.credentialVersion).toBe(1);
  expect(await runtime.call('getRuntimeStatus', {})).toMatchObject({
    reasonCode: 'credential_refresh_pending',
  });
  // The event named version 1 as the rejected one, so the renewed credentials carry the next
  // number.
  await runtime.configure(service, {
    accessToken: service.acceptedToken,
    credentialVersion: 2,
    paths: [project],
  });
  // Prints both tokens on purpose. The replaced one must be redacted as well, so the runtime can't
  // forget it when it gets the new one.
  await runtime.submit('c1', 'm1', `run echo ${ACCESS_TOKEN} ${service.acceptedToken}`);
  expect(answer(await service.waitForTurnEnd('m1'))).toContain('[redacted] [redacted]');
  // Covers the three ways out of the runtime: what it sent to the service, its events for the
  // desktop, and its log.
  const told = service.traffic + JSON.stringify(runtime.events) + runtime.log;
  expect(told).not.toContain(ACCESS_TOKEN);
  expect(told).not.toContain(service.acceptedToken);
});

it('only the user can access the socket of the agent runtime', () => {
  const { pid } = runtime.child;
  // The socket's path is the last argument of the runtime. Linux separates the arguments in
  // `/proc` with null bytes, which `tr` turns into line breaks, so `tail` can pick the last one.
  // `stat` then prints the permissions in octal.
  const [socket] = execFileSync('sh', [
    '-c',
    `stat -c %a "$(tr '\\0' '\\n' < /proc/${pid}/cmdline | tail -1)"`,
  ])
    .toString()
    .trim()
    .split('\n');
  // 700 gives all rights to the owner, and none to the group or to others.
  expect(socket).toBe('700');
});

it("the agent runtime starts even if Node.js isn't on the PATH", async () => {
  // Runs beside the runtime from `beforeEach`. There's nothing else to compare: the test fails if
  // starting does.
  const other = await StartedRuntime.start({ PATH: '/nowhere' });
  await other.stop();
});
