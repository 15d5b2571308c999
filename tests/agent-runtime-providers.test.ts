import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { createServer, type IncomingHttpHeaders, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { LoopbackService, StartedRuntime } from './agent-runtime-fixture';

const KEY = 'sk-a-provider-key-that-nobody-may-see';

interface Step {
  text: string;
  call?: { name: string; arguments: Record<string, unknown> };
}

/** What the model does in the tests: look, change, check, answer. */
const STEPS: Step[] = [
  { text: 'I look.', call: { name: 'read_file', arguments: { file_path: 'greeting.txt' } } },
  {
    text: 'I change.',
    call: {
      name: 'edit_file',
      arguments: { file_path: 'greeting.txt', old_text: 'Hello', new_text: 'Welcome' },
    },
  },
  { text: 'I check.', call: { name: 'project_shell', arguments: { command: 'git diff --stat' } } },
  { text: 'The greeting is friendlier now.' },
];

type StreamedEvents = { event?: string; data: unknown }[];

function anthropicStream({ text, call }: Step, n: number): StreamedEvents {
  const json = JSON.stringify(call?.arguments);
  const events: Record<string, unknown>[] = [
    {
      type: 'message_start',
      message: {
        id: `msg_${n}`,
        type: 'message',
        role: 'assistant',
        model: 'some-model',
        content: [],
        stop_reason: null,
        stop_sequence: null,
        usage: { input_tokens: 10, output_tokens: 1 },
      },
    },
    { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
    { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } },
    { type: 'content_block_stop', index: 0 },
    ...(call
      ? [
          {
            type: 'content_block_start',
            index: 1,
            content_block: { type: 'tool_use', id: `toolu_${n}`, name: call.name, input: {} },
          },
          ...[json.slice(0, 9), json.slice(9)].map((partial_json) => ({
            type: 'content_block_delta',
            index: 1,
            delta: { type: 'input_json_delta', partial_json },
          })),
          { type: 'content_block_stop', index: 1 },
        ]
      : []),
    {
      type: 'message_delta',
      delta: { stop_reason: call ? 'tool_use' : 'end_turn', stop_sequence: null },
      usage: { output_tokens: 5 },
    },
    { type: 'message_stop' },
  ];
  return events.map((data) => ({ event: String(data.type), data }));
}

function openaiStream({ text, call }: Step, n: number): StreamedEvents {
  const message = { type: 'message', id: `msg_${n}`, role: 'assistant', content: [] };
  const called = {
    type: 'function_call',
    id: `fc_${n}`,
    call_id: `call_${n}`,
    name: call?.name,
    arguments: JSON.stringify(call?.arguments),
    status: 'completed',
  };
  const events: Record<string, unknown>[] = [
    {
      type: 'response.created',
      response: { id: `resp_${n}`, created_at: 1, model: 'some-model' },
    },
    { type: 'response.output_item.added', output_index: 0, item: message },
    { type: 'response.output_text.delta', item_id: message.id, output_index: 0, delta: text },
    { type: 'response.output_item.done', output_index: 0, item: message },
    ...(call
      ? [
          {
            type: 'response.output_item.added',
            output_index: 1,
            item: { ...called, arguments: '', status: 'in_progress' },
          },
          {
            type: 'response.function_call_arguments.delta',
            item_id: called.id,
            output_index: 1,
            delta: called.arguments,
          },
          { type: 'response.output_item.done', output_index: 1, item: called },
        ]
      : []),
    {
      type: 'response.completed',
      response: { id: `resp_${n}`, usage: { input_tokens: 10, output_tokens: 5 } },
    },
  ];
  return events.map((data) => ({ event: String(data.type), data }));
}

function openrouterStream({ text, call }: Step, n: number): StreamedEvents {
  const chunk = (delta: unknown, finish_reason: string | null = null) => ({
    data: {
      id: `gen_${n}`,
      object: 'chat.completion.chunk',
      created: 1,
      model: 'some-model',
      choices: [{ index: 0, delta, finish_reason }],
    },
  });
  return [
    chunk({ role: 'assistant', content: text }),
    ...(call
      ? [
          chunk({
            tool_calls: [
              {
                index: 0,
                id: `call_${n}`,
                type: 'function',
                function: { name: call.name, arguments: JSON.stringify(call.arguments) },
              },
            ],
          }),
        ]
      : []),
    chunk({}, call ? 'tool_calls' : 'stop'),
    {
      data: {
        id: `gen_${n}`,
        choices: [],
        usage: { prompt_tokens: 10, completion_tokens: 5, total_tokens: 15 },
      },
    },
  ];
}

const PROVIDERS = {
  anthropic: { path: '/messages', stream: anthropicStream },
  openai: { path: '/responses', stream: openaiStream },
  openrouter: { path: '/chat/completions', stream: openrouterStream },
};

/** One server that speaks as all three providers do, each under its own name. */
class LoopbackProviders {
  readonly requests: { url: string; headers: IncomingHttpHeaders; body: string }[] = [];
  refusal: { status: number; body: unknown } | null = null;
  readonly #server: Server = createServer(async (request, response) => {
    const url = request.url ?? '';
    let body = '';
    for await (const chunk of request) body += chunk;
    this.requests.push({ url, headers: request.headers, body });
    const provider = Object.entries(PROVIDERS).find(
      ([name, { path }]) => url === `/${name}${path}`,
    );
    if (this.refusal || !provider) {
      const { status, body: refusal } = this.refusal ?? { status: 404, body: {} };
      response.writeHead(status, { 'Content-Type': 'application/json' });
      response.end(JSON.stringify(refusal));
      return;
    }
    response.writeHead(200, { 'Content-Type': 'text/event-stream' });
    const n = this.requests.length;
    for (const { event, data } of provider[1].stream(STEPS[n - 1] ?? { text: '?' }, n)) {
      response.write(`${event ? `event: ${event}\n` : ''}data: ${JSON.stringify(data)}\n\n`);
    }
    response.end(provider[0] === 'openrouter' ? 'data: [DONE]\n\n' : '');
  });

  async start(): Promise<Record<string, string>> {
    this.#server.listen(0, '127.0.0.1');
    await once(this.#server, 'listening');
    const { port } = this.#server.address() as AddressInfo;
    return Object.fromEntries(
      Object.keys(PROVIDERS).map((name) => [
        `VOSTREL_${name.toUpperCase()}_URL`,
        `http://127.0.0.1:${port}/${name}`,
      ]),
    );
  }

  stop(): void {
    this.#server.closeAllConnections();
    this.#server.close();
  }
}

let providers: LoopbackProviders;
let service: LoopbackService;
let runtime: StartedRuntime;
let project: string;

beforeEach(async () => {
  project = await realpath(await mkdtemp(join(tmpdir(), 'agent-project-')));
  await writeFile(join(project, 'greeting.txt'), 'Hello, you.\n');
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@localhost', ...args], {
      cwd: project,
    });
  git('init', '-q');
  git('add', '.');
  git('commit', '-q', '-m', 'Start');
  providers = new LoopbackProviders();
  service = new LoopbackService();
  await service.start();
  service.conversations.set('c1', { folder: project });
  runtime = await StartedRuntime.start(await providers.start());
});
afterEach(async () => {
  await runtime.stop();
  await service.stop();
  providers.stop();
  await rm(project, { recursive: true, force: true });
});

function everythingTold(): string {
  return service.traffic + JSON.stringify(runtime.events) + runtime.log;
}

describe.each(['anthropic', 'openai', 'openrouter'])('%s', (provider) => {
  const modelSelection = { provider, model_id: 'some-model', effort: 'high' };

  it('changes a file in three tool calls and answers', async () => {
    await runtime.configure(service, { paths: [project], providerSecrets: { [provider]: KEY } });
    await runtime.submit('c1', 'm1', 'Make the greeting friendlier.', { modelSelection });
    const report = await service.ending('m1');
    expect(report).toMatchObject({ status: 'completed', error: null });
    expect(await readFile(join(project, 'greeting.txt'), 'utf8')).toBe('Welcome, you.\n');
    expect(report.units.map(({ data }) => data)).toMatchObject([
      { kind: 'assistant_trace' },
      { kind: 'markdown', scope: 'final', data: { content: 'The greeting is friendlier now.' } },
      {
        kind: 'diff',
        data: { file_diffs: [{ path: 'greeting.txt', additions: 1, deletions: 1 }] },
      },
    ]);
    expect(JSON.stringify(report.units[0])).toContain('I change.');

    expect(providers.requests).toHaveLength(4);
    expect(JSON.stringify(providers.requests[0]?.headers)).toContain(KEY);
    expect(providers.requests[1]?.body).toContain('Hello, you.');
    expect(providers.requests[3]?.body).toContain('1 file changed');
    expect(service.events.map(({ type }) => type)).toContain('context.usage');
    expect(everythingTold()).not.toContain(KEY);
  });

  it('says what a refused key means and shows it to nobody', async () => {
    providers.refusal = {
      status: 401,
      body: { type: 'error', error: { type: 'authentication_error', message: `Bad key ${KEY}` } },
    };
    await runtime.configure(service, { paths: [project], providerSecrets: { [provider]: KEY } });
    await runtime.submit('c1', 'm1', 'Hello', { modelSelection });
    const report = await service.ending('m1');
    expect(report).toMatchObject({
      status: 'failed',
      error: { code: 'provider_credentials_invalid', retryable: false },
    });
    expect(everythingTold()).not.toContain(KEY);
    const validated = await runtime.call('validateProviderCredential', { provider, apiKey: KEY });
    expect(validated).toMatchObject({ status: 'invalid', isValid: false });
    expect(JSON.stringify(validated)).not.toContain(KEY);
  });
});

it('gives the model what came with the prompt', async () => {
  const picture = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0, 1, 2, 3]);
  service.conversations.set('c1', {
    folder: project,
    attachments: [
      {
        attachment_id: 'att_1',
        filename: 'a.csv',
        mime_type: 'text/csv',
        content: Buffer.from('x,y'),
      },
      { attachment_id: 'att_2', filename: 'b.png', mime_type: 'image/png', content: picture },
    ],
  });
  await runtime.configure(service, { paths: [project], providerSecrets: { anthropic: KEY } });
  await runtime.submit('c1', 'm1', '', {
    modelSelection: { provider: 'anthropic', model_id: 'some-model' },
    attachmentFilenames: ['att_1', 'att_2', 'att_gone'],
    contextPills: [{ kind: 'selected_text', client_context_id: 'p1', text: 'the selected words' }],
  });
  await service.ending('m1');
  const { messages } = JSON.parse(providers.requests[0]?.body ?? '');
  const content = JSON.stringify(messages[0].content);
  expect(content).toContain('the selected words');
  expect(content).toContain('a.csv:\\nx,y');
  expect(content).toContain(picture.toString('base64'));
  expect(content).toContain('att_gone is not available');
});

it('drafts texts with the named model, and without one from the changes alone', async () => {
  await runtime.configure(service, { paths: [project], providerSecrets: { openai: KEY } });
  const changes = { changedFiles: ['src/a.ts', 'b.ts'], diff: '-a\n+b' };
  const draft = (modelId: string, provider = 'openai') =>
    runtime.call('generateCommitDraft', {
      ...changes,
      modelSelection: modelId ? { provider, modelId } : undefined,
    });
  expect(await draft('some-model')).toEqual({ message: 'I look.' });
  expect(providers.requests[0]?.body).toContain('src/a.ts');
  expect(await draft('')).toEqual({ message: 'Update a.ts and 1 more file' });
  await expect(draft('some-model', 'anthropic')).rejects.toMatchObject({
    details: 'draft_model_unavailable',
  });
});

it('does not ask one provider for the model of another', async () => {
  await runtime.configure(service, { paths: [project], providerSecrets: { openai: KEY } });
  const modelSelection = { provider: 'anthropic', model_id: 'some-model' };
  await runtime.submit('c1', 'm1', 'Hello', { modelSelection });
  const { error } = await service.ending('m1');
  expect(error?.message).toBe('Sorry, I encountered an error: Missing Anthropic API key.');
  expect(providers.requests).toEqual([]);
});
