import { expect, it } from 'vitest';
import { z } from 'zod';
import { defineTool } from '../tools/agent-tool';
import { KnownSecrets } from './known-secrets';
import { type CallSurroundings, callsTogether, runCalls } from './tool-calls';
import { TurnTimeline } from './turn-timeline';

const tools = [
  { name: 'read', onlyReads: true },
  { name: 'list', onlyReads: true },
  { name: 'write', onlyReads: false },
];

it.each([
  ['read list read', 'read+list+read'],
  ['read write read read', 'read write read+read'],
  ['write write', 'write write'],
  ['unknown read', 'unknown read'],
  ['read '.repeat(12).trim(), `${'read+'.repeat(9)}read read+read`],
])('runs “%s” as “%s”', (calls, together) => {
  const groups = callsTogether(
    calls.split(' ').map((name) => ({ name })),
    tools,
  );
  expect(groups.map((group) => group.map(({ name }) => name).join('+')).join(' ')).toBe(together);
});

it('shows to those who share the chat no more of a file of secrets than its name', async () => {
  const timeline = new TurnTimeline('c');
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
  const told: string[] = [];
  const around = {
    chatId: 'c',
    place: null,
    tools: [shell],
    model: {},
    timeline,
    secrets: new KnownSecrets(null),
    permissions: { ask: async () => ({ allowed: true }) },
    guest: () => null,
    signal: new AbortController().signal,
    onCall: (call: object) => told.push(JSON.stringify(call)),
    onChange: () => told.push(JSON.stringify(timeline.beginCalls())),
  } as unknown as CallSurroundings;
  const run = async (command: string) => {
    told.length = 0;
    const call = { id: 'one', name: 'project_shell', input: { command } };
    const [made] = await runCalls(around, [call], async () => {});
    expect(made?.output).toMatchObject({ value: 'KEY=1' });
    return told.join();
  };
  for (const command of ['cat .env', 'echo KEY=1 > .env']) {
    expect(await run(command)).toContain('"display_target":".env"');
    expect(told.join()).not.toContain('KEY=1');
  }
  expect(await run('node --env-file=.env test.js')).toContain('"raw_result_excerpt":"KEY=1"');
});
