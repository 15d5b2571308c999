/*
 * Answers HTTP requests on the loopback interface in the streaming formats of Anthropic, OpenAI
 * and OpenRouter, with text and tool calls taken from a script. The path of a request selects an
 * entry of `PROVIDERS`, whose `stream` turns a step of the script into events; the fault of that
 * step decides whether the events are sent whole, in part or not at all. Requests for a model's
 * answer are recorded in `requests`, and the length of that list selects the step. `start` has to
 * come first, because the port and thus the addresses are known only then.
 */
import { once } from 'node:events';
import {
  createServer,
  type IncomingHttpHeaders,
  type Server,
  type ServerResponse,
} from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';

/** What goes wrong with a step. */
export type StepFault =
  /** The connection breaks in the middle of the answer. */
  | 'cut'
  /** The answer ends in the middle, as if it were whole. */
  | 'short'
  /** Nothing comes after the middle of the answer. */
  | 'silence'
  /** The model reaches its limit of tokens. */
  | 'length'
  /** Somebody else answers, with status 200. */
  | 'web-page'
  | { status: number; headers?: Record<string, string>; message?: string };

/** What a model says in one of its steps, and the tools it calls. */
export interface ModelStep {
  /**
   * Without text, the stream has no text part at all, rather than an empty one.
   */
  text?: string;
  calls?: { name: string; arguments: Record<string, unknown> }[];
  fault?: StepFault;
}

export interface ModelRequest {
  url: string;
  headers: IncomingHttpHeaders;
  body: string;
}

/**
 * A step made ready for streaming: the text is already cut into pieces, and the arguments are JSON
 * text, which is incomplete if the step reached its token limit.
 */
interface SpokenStep {
  /** Numbers the ids, which differ in every answer. */
  n: number;
  text: string[];
  calls: { name: string; json: string }[];
  /**
   * Outranks tool calls when the reason for stopping is chosen, so a step that calls tools and is
   * full reports the limit.
   */
  full: boolean;
  inputTokens: number;
}

/**
 * Without `event`, an entry is written as a `data:` line alone, as in OpenRouter's stream.
 */
type StreamedEvents = { event?: string; data: unknown }[];

/**
 * A rough estimate, rounded up: 10 characters count as 3 tokens. It decides both the reported
 * usage and whether a request fits into `window`.
 */
const CHARACTERS_PER_TOKEN = 4;
const tokensOf = (text: string) => Math.ceil(text.length / CHARACTERS_PER_TOKEN);

/** In several parts, as texts and arguments arrive. */
function inPieces(text: string, count = 3): string[] {
  // Ten characters in three parts give a length of 4, so pieces of 4, 4 and 2; four characters
  // give only two pieces of 2. The minimum of 1 is for empty text, where `{1,0}` would be an
  // invalid regular expression.
  const length = Math.max(1, Math.ceil(text.length / count));
  // `[^]` also matches line breaks, which `.` would drop from the text. Empty text has no match
  // and gives an empty list.
  return text.match(new RegExp(`[^]{1,${length}}`, 'g')) ?? [];
}

/**
 * Content blocks are opened, filled and closed one after another. Index 0 is kept for the text
 * even if there is none, so the first call has index 1.
 */
function anthropicStream({ n, text, calls, full, inputTokens }: SpokenStep): StreamedEvents {
  const block = (index: number, content_block: unknown, deltas: unknown[]) => [
    { type: 'content_block_start', index, content_block },
    ...deltas.map((delta) => ({ type: 'content_block_delta', index, delta })),
    { type: 'content_block_stop', index },
  ];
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
        usage: { input_tokens: inputTokens, output_tokens: 1 },
      },
    },
    ...(text.length > 0
      ? block(
          0,
          { type: 'text', text: '' },
          text.map((piece) => ({ type: 'text_delta', text: piece })),
        )
      : []),
    ...calls.flatMap(({ name, json }, index) =>
      block(
        index + 1,
        { type: 'tool_use', id: `toolu_${n}_${index}`, name, input: {} },
        inPieces(json).map((partial_json) => ({ type: 'input_json_delta', partial_json })),
      ),
    ),
    {
      type: 'message_delta',
      delta: {
        stop_reason: full ? 'max_tokens' : calls.length > 0 ? 'tool_use' : 'end_turn',
        stop_sequence: null,
      },
      usage: { output_tokens: 5 },
    },
    { type: 'message_stop' },
  ];
  // The name of the event repeats the `type` inside its data.
  return events.map((data) => ({ event: String(data.type), data }));
}

function openaiStream({ n, text, calls, full, inputTokens }: SpokenStep): StreamedEvents {
  // The same object announces and finishes the message, with empty content both times; the text
  // travels in the deltas alone.
  const message = { type: 'message', id: `msg_${n}`, role: 'assistant', content: [] };
  const events: Record<string, unknown>[] = [
    {
      type: 'response.created',
      response: { id: `resp_${n}`, created_at: 1, model: 'some-model' },
    },
    ...(text.length > 0
      ? [
          { type: 'response.output_item.added', output_index: 0, item: message },
          ...text.map((delta) => ({
            type: 'response.output_text.delta',
            item_id: message.id,
            output_index: 0,
            delta,
          })),
          { type: 'response.output_item.done', output_index: 0, item: message },
        ]
      : []),
    ...calls.flatMap(({ name, json }, index) => {
      // The deltas refer to `id`, whereas `call_id` is a separate identifier of the call. The
      // finished item repeats the whole arguments, although they were already streamed in pieces.
      const item = {
        type: 'function_call',
        id: `fc_${n}_${index}`,
        call_id: `call_${n}_${index}`,
        name,
        arguments: json,
        status: 'completed',
      };
      const output_index = index + 1;
      return [
        {
          type: 'response.output_item.added',
          output_index,
          item: { ...item, arguments: '', status: 'in_progress' },
        },
        ...inPieces(json).map((delta) => ({
          type: 'response.function_call_arguments.delta',
          item_id: item.id,
          output_index,
          delta,
        })),
        { type: 'response.output_item.done', output_index, item },
      ];
    }),
    {
      type: full ? 'response.incomplete' : 'response.completed',
      response: {
        id: `resp_${n}`,
        incomplete_details: full ? { reason: 'max_output_tokens' } : null,
        usage: { input_tokens: inputTokens, output_tokens: 5 },
      },
    },
  ];
  return events.map((data) => ({ event: String(data.type), data }));
}

/**
 * Calls have no opening or closing event here. Their pieces belong together by `index`, and only
 * the first piece carries the id, type and name. A call whose JSON was cut down to nothing, such
 * as `{}` at the token limit, therefore leaves no trace in the stream.
 */
function openrouterStream({ n, text, calls, full, inputTokens }: SpokenStep): StreamedEvents {
  // The reason for finishing stays null until the chunk after the last piece; the usage follows in
  // a further chunk without choices.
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
    ...text.map((content) => chunk({ role: 'assistant', content })),
    ...calls.flatMap(({ name, json }, index) =>
      inPieces(json).map((piece, at) =>
        chunk({
          tool_calls: [
            {
              index,
              ...(at === 0 ? { id: `call_${n}_${index}`, type: 'function' } : {}),
              function: { ...(at === 0 ? { name } : {}), arguments: piece },
            },
          ],
        }),
      ),
    ),
    chunk({}, full ? 'length' : calls.length > 0 ? 'tool_calls' : 'stop'),
    {
      data: {
        id: `gen_${n}`,
        choices: [],
        usage: {
          prompt_tokens: inputTokens,
          completion_tokens: 5,
          total_tokens: inputTokens + 5,
        },
      },
    },
  ];
}

/**
 * Each key is the first part of the paths that its provider serves, such as `/openai/responses`,
 * and also gives `start` the name of the address. A new provider needs an entry here and, for
 * checks of its key, a change to the pattern in the request handler.
 */
const PROVIDERS = {
  anthropic: {
    path: '/messages',
    stream: anthropicStream,
    refusal: (message: string) => ({ type: 'error', error: { type: 'api_error', message } }),
    tooLong: (tokens: number, window: number) =>
      `prompt is too long: ${tokens} tokens > ${window} maximum`,
  },
  openai: {
    path: '/responses',
    stream: openaiStream,
    refusal: (message: string) => ({ error: { type: 'some_error', code: null, message } }),
    // Takes no numbers, although `#answer` passes them for every provider.
    tooLong: () =>
      'Your input exceeds the context window of this model. Please adjust your input and try again.',
  },
  openrouter: {
    path: '/chat/completions',
    stream: openrouterStream,
    refusal: (message: string) => ({ error: { code: 400, message } }),
    tooLong: (tokens: number, window: number) =>
      `This endpoint's maximum context length is ${window} tokens. However, you requested about ${tokens} tokens.`,
  },
};

type Provider = (typeof PROVIDERS)[keyof typeof PROVIDERS];

/** Plays the model: what it says to a request, the first of which is number 1. */
export type Script = ModelStep[] | ((request: ModelRequest, n: number) => ModelStep);

/** One server that speaks as all three providers do, each under its own name. */
export class LoopbackProviders {
  /** What models were asked to answer. */
  readonly requests: ModelRequest[] = [];
  /** Answers everything, for all providers. */
  refusal: { status: number; body: unknown } | null = null;
  /** How many tokens the models hold; longer requests are refused. */
  window = Number.POSITIVE_INFINITY;
  /**
   * Delays the answers of models, including refusals of requests that are too long. Checks of
   * keys, lists of endpoints and answers from `refusal` come at once.
   */
  answersAfterMs = 0;
  readonly #script: Script;
  readonly #server: Server = createServer(async (request, response) => {
    const url = request.url ?? '';
    let body = '';
    // The whole body has to be read first, because the number of tokens is estimated from its
    // length.
    for await (const chunk of request) body += chunk;
    // The comparison is exact, so an address with a query string belongs to no provider.
    const provider = Object.entries(PROVIDERS).find(
      ([name, { path }]) => url === `/${name}${path}`,
    );
    // Happens before any refusal, so a refused request counts too and uses up a step of a script
    // that is a list.
    if (provider) this.requests.push({ url, headers: request.headers, body });
    // Stands before the check of keys, so that `refusal` also applies to those requests.
    if (this.refusal) {
      answerJson(response, this.refusal.status, this.refusal.body);
      return;
    }
    // By these the agent runtime finds out whether a key is good.
    if (/^\/(anthropic\/models|openai\/models|openrouter\/key)$/.test(url)) {
      // Tests choose the outcome by the key itself: one that contains `refused` gets status 401,
      // any other and even a missing one gets 200.
      const key = request.headers['x-api-key'] ?? request.headers.authorization ?? '';
      answerJson(response, String(key).includes('refused') ? 401 : 200, {});
      return;
    }
    if (!provider) {
      // The size of the context is told only if a test has set a finite `window`; infinity has no
      // form in JSON and would arrive as null. The pattern allows slashes in the name of the
      // model.
      const isKnown = /^\/openrouter\/models\/.+\/endpoints$/.test(url) && this.window < Infinity;
      const endpoints = [{ context_length: this.window }];
      answerJson(response, isKnown ? 200 : 404, isKnown ? { data: { endpoints } } : {});
      return;
    }
    await sleep(this.answersAfterMs);
    await this.#answer(provider[1], { url, headers: request.headers, body }, response);
  });

  constructor(script: Script) {
    this.#script = script;
  }

  async start(): Promise<Record<string, string>> {
    // Port 0 lets the operating system choose a free port, so several servers can run at the same
    // time.
    this.#server.listen(0, '127.0.0.1');
    // Before this event, `address()` returns null.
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
    // A step with the fault `silence` leaves its connection open, and `close` alone would leave it
    // so, because it waits for running answers to end.
    this.#server.closeAllConnections();
    this.#server.close();
  }

  async #answer(provider: Provider, request: ModelRequest, response: ServerResponse) {
    const inputTokens = tokensOf(request.body);
    // A request that fills the window exactly is still answered.
    if (inputTokens > this.window) {
      answerJson(response, 400, provider.refusal(provider.tooLong(inputTokens, this.window)));
      return;
    }
    const n = this.requests.length;
    const step =
      typeof this.#script === 'function' ? this.#script(request, n) : this.#script[n - 1];
    // When a list has no more steps, the model says `?`, so an unexpected request shows up in the
    // test instead of breaking the server.
    const { text = '', calls = [], fault } = step ?? { text: '?' };
    if (typeof fault === 'object') {
      const { status, headers, message = 'No.' } = fault;
      answerJson(response, status, provider.refusal(message), headers);
      return;
    }
    if (fault === 'web-page') {
      response.writeHead(200, { 'Content-Type': 'text/html' });
      response.end('<!doctype html><title>Sign in to the network</title>');
      return;
    }
    // Reaching the limit changes what the answer says, not how it is sent, so this fault goes
    // through the normal stream below.
    const full = fault === 'length';
    const written = calls.map(({ name, arguments: input }) => ({
      name,
      json: JSON.stringify(input),
    }));
    const last = written.at(-1);
    // Makes the JSON of the last call invalid, as when a model stops within its arguments:
    // `{"a":"b"}` becomes `{"a":"`. Earlier calls stay whole.
    if (full && last) last.json = last.json.slice(0, -3);
    const events = provider
      .stream({ n, text: inPieces(text), calls: written, full, inputTokens })
      .map(
        ({ event, data }) => `${event ? `event: ${event}\n` : ''}data: ${JSON.stringify(data)}\n\n`,
      );
    response.writeHead(200, { 'Content-Type': 'text/event-stream' });
    // OpenRouter's stream ends with a marker that is not JSON; the others end with their last
    // event.
    if (!fault || full) {
      response.end(
        `${events.join('')}${provider === PROVIDERS.openrouter ? 'data: [DONE]\n\n' : ''}`,
      );
      return;
    }
    // Sends the first half, rounded up, so 4 of 7 events. With `silence`, neither branch below
    // runs, and the response stays open until the client gives up or `stop` closes the connection.
    response.write(events.slice(0, Math.ceil(events.length / 2)).join(''));
    if (fault === 'short') response.end();
    // What was written must be on its way before the connection breaks.
    else if (fault === 'cut') setTimeout(() => response.destroy(), 20);
  }
}

function answerJson(
  response: ServerResponse,
  status: number,
  body: unknown,
  headers: Record<string, string> = {},
): void {
  // The given headers come last, so a fault can replace the content type as well as add headers.
  response.writeHead(status, { 'Content-Type': 'application/json', ...headers });
  response.end(JSON.stringify(body));
}
