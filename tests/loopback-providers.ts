import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';

/** What a model says in one of its steps, and the tool it calls. */
export interface ModelStep {
  text: string;
  call?: { name: string; arguments: Record<string, unknown> };
}

type StreamedEvents = { event?: string; data: unknown }[];

function anthropicStream({ text, call }: ModelStep, n: number): StreamedEvents {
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

function openaiStream({ text, call }: ModelStep, n: number): StreamedEvents {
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

function openrouterStream({ text, call }: ModelStep, n: number): StreamedEvents {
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
export class LoopbackProviders {
  readonly requests: { url: string; headers: IncomingHttpHeaders; body: string }[] = [];
  refusal: { status: number; body: unknown } | null = null;
  readonly #steps: ModelStep[];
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
    for (const { event, data } of provider[1].stream(this.#steps[n - 1] ?? { text: '?' }, n)) {
      response.write(`${event ? `event: ${event}\n` : ''}data: ${JSON.stringify(data)}\n\n`);
    }
    response.end(provider[0] === 'openrouter' ? 'data: [DONE]\n\n' : '');
  });

  constructor(steps: ModelStep[]) {
    this.#steps = steps;
  }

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
