/*
 * Checks how the tool calls of one step are grouped, and which texts of a call reach the
 * transcript when secrets are involved. The grouping cases call the grouping function directly.
 * The other tests run a single fake tool through `runToolCalls` with a stub context, which records
 * what is displayed as JSON strings, and then search these strings.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { z } from 'zod';
import { type AgentTool, defineTool } from '../tools/agent-tool';
import { KnownSecrets } from './known-secrets';
import { groupToolCallsToRunInParallel, runToolCalls, type TurnContext } from './tool-calls';
import { TurnTimeline } from './turn-timeline';

const tools = [
  { name: 'read', onlyReads: true },
  { name: 'list', onlyReads: true },
  { name: 'write', onlyReads: false },
];

// A name that is missing from `tools` counts as a call that may change something, so it runs
// alone. Twelve reads become a group of ten and a group of two, because a group is full at
// `MAX_PARALLEL_CALLS`.
it.each([
  ['read list read', 'read+list+read'],
  ['read write read read', 'read write read+read'],
  ['write write', 'write write'],
  ['unknown read', 'unknown read'],
  ['read '.repeat(12).trim(), `${'read+'.repeat(9)}read read+read`],
])(
  'tool calls run in parallel only if they change nothing: “%s” run as “%s”',
  (calls, together) => {
    const groups = groupToolCallsToRunInParallel(
      calls.split(' ').map((name) => ({ name })),
      tools,
    );
    expect(groups.map((group) => group.map(({ name }) => name).join('+')).join(' ')).toBe(together);
  },
);

function createCallContext(tool: AgentTool, secrets: KnownSecrets) {
  const timeline = new TurnTimeline('c');
  const told: string[] = [];
  const context = {
    chatId: 'c',
    workingFolder: null,
    tools: [tool],
    model: {},
    timeline,
    secrets,
    permissions: { ask: async () => ({ allowed: true }) },
    guest: () => null,
    signal: new AbortController().signal,
    // The same object is reported before and after the run and is changed in between, so each
    // state must be serialized at once.
    onCall: (call: object) => told.push(JSON.stringify(call)),
    onChange: () => told.push(JSON.stringify(timeline.beginCalls())),
  } as unknown as TurnContext;
  return { around: context, told };
}

it('the members of a chat see only the name of a secret file, not its content', async () => {
  const shell = defineTool({
    name: 'project_shell',
    description: '',
    input: z.object({ command: z.string() }),
    view: ({ command }) => ({ verb: 'Run', target: command, command }),
    async run(_, { progress }) {
      progress('KEY=1');
      return { text: 'KEY=1' };
    },
  });
  const { around, told } = createCallContext(shell, new KnownSecrets(null));
  // Empties `told` in place, because the callbacks of the context keep pushing to this same array.
  const run = async (command: string) => {
    told.length = 0;
    const call = { id: 'one', name: 'project_shell', input: { command } };
    const [made] = await runToolCalls(around, [call], async () => {});
    // The model still gets the whole output. Only the displayed call lacks it.
    expect(made?.output).toMatchObject({ value: 'KEY=1' });
    return told.join();
  };
  for (const command of ['cat .env', 'echo KEY=1 > .env']) {
    expect(await run(command)).toContain('"display_target":".env"');
    expect(told.join()).not.toContain('KEY=1');
  }
  // This command names the file too, but its result is displayed, so mentioning a secret file is
  // not enough to withhold the output.
  expect(await run('node --env-file=.env test.js')).toContain('"raw_result_excerpt":"KEY=1"');
});

it('a new secret is hidden even if a background task prints it right after writing it to a file', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'tool-calls-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const output = defineTool({
    name: 'project_task_output',
    description: '',
    onlyReads: true,
    input: z.object({}),
    view: () => ({ verb: 'Read', target: 'task' }),
    async run() {
      await writeFile(join(folder, '.env'), 'KEY=made-just-now');
      return { text: 'made-just-now' };
    },
  });
  // The file doesn't exist yet when `runToolCalls` awaits `secrets.ready()`. The value can only be
  // found by the `secrets.read()` after the tool has run.
  const secrets = new KnownSecrets({ folder, project: folder });
  const { around, told } = createCallContext(output, secrets);
  await runToolCalls(around, [{ id: 'one', name: output.name, input: {} }], async () => {});
  expect(told.at(-1)).toContain('"raw_result_excerpt":"[REDACTED]"');
});
