/*
 * Runs a local HTTP server that answers model requests in the streaming formats of Anthropic,
 * OpenAI and OpenRouter, following a script given by the test. A request is recorded, delayed if
 * the test wants that, and checked against the context window and the provider's rules. Only then
 * is a step of the script chosen, turned into the provider's events and sent, possibly with a
 * fault. Tests read the recorded requests, token usage and broken rules, and can change the public
 * fields between requests. `start` must finish before its addresses can be used.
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
import { countTokens, PromptCache } from './provider-cache';
import { PROVIDER_RULES, RefusedTexts } from './provider-rules';

/**
 * Faults act at different levels: an object replaces the stream with an HTTP error, `length`,
 * `refusal` and `unknown-end` normally give a well-formed stream with another end reason, and
 * `cut`, `short`, `silence` and `overloaded` stop it halfway.
 */
export type StepFault =
  /** The connection is lost in the middle of the answer. */
  | 'cut'
  /** Simulates a response that is incomplete, although the connection is closed without an error. */
  | 'short'
  | 'silence'
  | 'length'
  /**
   * The provider refuses to answer because of its rules, and also refuses all later requests that contain the same
   * text.
   */
  | 'refusal'
  | 'unknown-end'
  | 'web-page'
  /** The provider becomes overloaded in the middle of the answer. */
  | 'overloaded'
  /** Simulates an answer that also contains events of unknown types. */
  | 'unknown-events'
  | { status: number; headers?: Record<string, string>; message?: string };

/** One response of a model, with the tools it calls. */
export interface ModelStep {
  thoughts?: string;
  text?: string;
  /**
   * Sent after the thoughts and the text. If there are any and the step has no fault, the end
   * reason asks the client to run the tools.
   */
  calls?: { name: string; arguments: Record<string, unknown> }[];
  fault?: StepFault;
}

export interface ModelRequest {
  url: string;
  headers: IncomingHttpHeaders;
  body: string;
}

/** The tokens of a request, and how many of them were read from the cache. */
export interface Usage {
  tokens: number;
  cached: number;
}

/**
 * A step prepared for sending, in a form that all three stream functions accept. Texts are already
 * split, and arguments are already JSON, which may be incomplete.
 */
interface StreamedStep {
  n: number;
  text: string[];
  calls: { name: string; json: string }[];
  thoughts: string;
  /** Why the answer ended early, or null if it is complete. */
  cut: 'length' | 'refusal' | 'unknown-end' | null;
  usage: Usage;
}

type StreamedEvents = { event?: string; data: unknown }[];

/**
 * Splits a text into at most `count` pieces, so that clients have to join them. Eight characters
 * give pieces of 3, 3 and 2; four give 2 and 2. An empty text gives no pieces. `[^]` also matches
 * line breaks, which `.` would drop.
 */
function inPieces(text: string, count = 3): string[] {
  const length = Math.max(1, Math.ceil(text.length / count));
  return text.match(new RegExp(`[^]{1,${length}}`, 'g')) ?? [];
}

/**
 * Thoughts have block index 0, text has 1, and tool calls start at 2. The indexes stay the same if
 * thoughts or text are missing. Input tokens exclude cached ones here: of 100 tokens with 80
 * cached, 20 are reported as input and 80 as read from the cache.
 */
function anthropicStream({ n, text, thoughts, calls, cut, usage }: StreamedStep): StreamedEvents {
  // Each block needs its start, its deltas and its stop under the same index, because that is how
  // a client assigns deltas to blocks.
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
        usage: {
          input_tokens: usage.tokens - usage.cached,
          cache_read_input_tokens: usage.cached,
          output_tokens: 1,
        },
      },
    },
    ...(thoughts
      ? block(0, { type: 'thinking', thinking: '' }, [
          { type: 'thinking_delta', thinking: thoughts },
          { type: 'signature_delta', signature: `signed-${n}` },
        ])
      : []),
    ...(text.length > 0
      ? block(
          1,
          { type: 'text', text: '' },
          text.map((piece) => ({ type: 'text_delta', text: piece })),
        )
      : []),
    ...calls.flatMap(({ name, json }, index) =>
      block(
        index + 2,
        { type: 'tool_use', id: `toolu_${n}_${index}`, name, input: {} },
        inPieces(json).map((partial_json) => ({ type: 'input_json_delta', partial_json })),
      ),
    ),
    {
      type: 'message_delta',
      delta: {
        stop_reason: cut
          ? { length: 'max_tokens', refusal: 'refusal', 'unknown-end': 'nap' }[cut]
          : calls.length > 0
            ? 'tool_use'
            : 'end_turn',
        stop_sequence: null,
      },
      usage: { output_tokens: 5 },
    },
    { type: 'message_stop' },
  ];
  // Each event's name repeats the type in its data. `openaiStream` does the same, while
  // OpenRouter's events have no name.
  return events.map((data) => ({ event: String(data.type), data }));
}

/**
 * Differs from Anthropic's format in that each finished item is repeated as a whole, and that the
 * input tokens include the cached ones. Whether the answer is complete shows in the type of the
 * last event, not only in a reason.
 */
function openaiStream({ n, text, thoughts, calls, cut, usage }: StreamedStep): StreamedEvents {
  const message = { type: 'message', id: `msg_${n}`, role: 'assistant', content: [] };
  // The encrypted content differs for each request, so a test can tell from which answer a
  // returned reasoning item comes.
  const reasoning = { type: 'reasoning', id: `rs_${n}`, encrypted_content: `sealed-${n}` };
  const part = { item_id: reasoning.id, output_index: 0, summary_index: 0 };
  const events: Record<string, unknown>[] = [
    {
      type: 'response.created',
      response: { id: `resp_${n}`, created_at: 1, model: 'some-model' },
    },
    ...(thoughts
      ? [
          { type: 'response.output_item.added', output_index: 0, item: reasoning },
          { type: 'response.reasoning_summary_part.added', ...part },
          { type: 'response.reasoning_summary_text.delta', ...part, delta: thoughts },
          { type: 'response.reasoning_summary_part.done', ...part },
          { type: 'response.output_item.done', output_index: 0, item: reasoning },
        ]
      : []),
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
      // The complete call, as sent when the item is done. At its start it is sent with empty
      // arguments, which the deltas then fill. `call_id` is what the tool's result refers to
      // later, and is distinct from the ID of the item.
      const item = {
        type: 'function_call',
        id: `fc_${n}_${index}`,
        call_id: `call_${n}_${index}`,
        name,
        arguments: json,
        status: 'completed',
      };
      // Index 0 is used by the reasoning and the message, so calls start at 1.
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
      type: cut ? 'response.incomplete' : 'response.completed',
      response: {
        id: `resp_${n}`,
        incomplete_details: cut
          ? {
              reason: {
                length: 'max_output_tokens',
                refusal: 'content_filter',
                'unknown-end': 'nap',
              }[cut],
            }
          : null,
        usage: {
          input_tokens: usage.tokens,
          input_tokens_details: { cached_tokens: usage.cached },
          output_tokens: 5,
        },
      },
    },
  ];
  return events.map((data) => ({ event: String(data.type), data }));
}

/**
 * Sends changes to a single choice instead of separate blocks. The end reason comes in a chunk
 * with an empty delta, and the usage in one more chunk without choices, so a client must read on
 * after the end reason.
 */
function openrouterStream({ n, text, thoughts, calls, cut, usage }: StreamedStep): StreamedEvents {
  const chunk = (delta: unknown, finish_reason: string | null = null) => ({
    data: {
      id: `gen_${n}`,
      object: 'chat.completion.chunk',
      created: 1,
      model: 'some-model',
      choices: [{ index: 0, delta, finish_reason }],
    },
  });
  // Carries the signature, which the plain `reasoning` text next to it lacks.
  const detail = { type: 'reasoning.text', text: thoughts, signature: `signed-${n}` };
  return [
    ...(thoughts ? [chunk({ reasoning: thoughts, reasoning_details: [detail] })] : []),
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
    chunk(
      {},
      cut
        ? { length: 'length', refusal: 'content_filter', 'unknown-end': 'nap' }[cut]
        : calls.length > 0
          ? 'tool_calls'
          : 'stop',
    ),
    {
      data: {
        id: `gen_${n}`,
        choices: [],
        usage: {
          prompt_tokens: usage.tokens,
          prompt_tokens_details: { cached_tokens: usage.cached },
          completion_tokens: 5,
          total_tokens: usage.tokens + 5,
        },
      },
    },
  ];
}

/**
 * What differs between the providers. Each key is also the first part of the provider's path, so
 * `anthropic` is served at `/anthropic/messages`. `refusal` wraps an error message in the
 * provider's format, and `tooLong` words the message for a request that exceeds the context
 * window.
 */
const PROVIDERS = {
  anthropic: {
    name: 'anthropic',
    path: '/messages',
    stream: anthropicStream,
    refusal: (message: string) => ({ type: 'error', error: { type: 'api_error', message } }),
    overload: { type: 'error', error: { type: 'overloaded_error', message: 'Overloaded' } },
    unknown: [
      { type: 'weather_report', sky: 'blue' },
      { type: 'content_block_start', index: 9, content_block: { type: 'sculpture' } },
      { type: 'content_block_delta', index: 9, delta: { type: 'marble_delta', marble: 1 } },
      { type: 'content_block_stop', index: 9 },
    ],
    tooLong: (tokens: number, window: number) =>
      `prompt is too long: ${tokens} tokens > ${window} maximum`,
  },
  openai: {
    name: 'openai',
    path: '/responses',
    stream: openaiStream,
    refusal: (message: string) => ({ error: { type: 'some_error', code: null, message } }),
    overload: {
      type: 'response.failed',
      sequence_number: 9,
      response: { error: { code: 'server_is_overloaded', message: 'Overloaded' } },
    },
    unknown: [
      { type: 'response.weather_report', sky: 'blue' },
      { type: 'response.output_item.added', output_index: 9, item: { type: 'sculpture', id: 's' } },
      { type: 'response.output_item.done', output_index: 9, item: { type: 'sculpture', id: 's' } },
    ],
    tooLong: () =>
      'Your input exceeds the context window of this model. Please adjust your input and try again.',
  },
  openrouter: {
    name: 'openrouter',
    path: '/chat/completions',
    stream: openrouterStream,
    // The `type` of OpenRouter's events below is undefined, so `eventText` writes no event name
    // and `JSON.stringify` leaves the property out.
    refusal: (message: string) => ({ error: { code: 400, message } }),
    overload: {
      type: undefined,
      id: 'gen',
      choices: [],
      error: { code: 502, message: 'Overloaded' },
    },
    unknown: [
      { type: undefined, sky: 'blue' },
      { type: undefined, object: 'sculpture' },
    ],
    tooLong: (tokens: number, window: number) =>
      `This endpoint's maximum context length is ${window} tokens. However, you requested about ${tokens} tokens.`,
  },
};

type Provider = (typeof PROVIDERS)[keyof typeof PROVIDERS];

/** The responses of the model, as a list or as a function. The number of the first request is 1. */
export type Script = ModelStep[] | ((request: ModelRequest, n: number) => ModelStep);

/** A server that simulates all three providers, each under its own path. */
export class SimulatedProviders {
  readonly requests: ModelRequest[] = [];
  /** If this is set, it is the response to every request to any provider. */
  refusal: { status: number; body: unknown } | null = null;
  /** The size of the models' context window in tokens. Longer requests are refused. */
  window = Number.POSITIVE_INFINITY;
  /**
   * Applies to model requests only, together with `held`: the answer starts when both the time has
   * passed and the promise has resolved.
   */
  answersAfterMs = 0;
  /** Delays all answers of the models until this promise resolves. */
  held: Promise<unknown> = Promise.resolve();
  /** Added to the current time, so that tests can let cached prompts expire without waiting. */
  laterMs = 0;
  /** The token usage of each answered request. */
  readonly usage: Usage[] = [];
  /**
   * The error messages for requests that the real provider would have rejected too, such as a request with an empty
   * message.
   */
  readonly brokenRules: string[] = [];
  /**
   * Lives as long as the server, so a text that was refused once stays refused for all providers.
   */
  readonly #refusedWords = new RefusedTexts();
  readonly #cache = new PromptCache();
  readonly #script: Script;
  readonly #server: Server = createServer(async (request, response) => {
    const url = request.url ?? '';
    let body = '';
    for await (const chunk of request) body += chunk;
    // The whole address must match, so a model request with a query string wouldn't be found.
    const provider = Object.entries(PROVIDERS).find(
      ([name, { path }]) => url === `/${name}${path}`,
    );
    // Only model requests are recorded, because the length of the list numbers the steps of the
    // script. This happens before any refusal, so refused requests count as well.
    if (provider) this.requests.push({ url, headers: request.headers, body });
    if (this.refusal) {
      answerJson(response, this.refusal.status, this.refusal.body);
      return;
    }
    // Responds to the requests with which the agent runtime checks whether a key is valid.
    if (/^\/(anthropic\/models|openai\/models|openrouter\/key)$/.test(url)) {
      // Tests choose the outcome through the key itself: one that contains `refused` gets a 401.
      // Anthropic's keys come in their own header, the others in `Authorization`.
      const key = request.headers['x-api-key'] ?? request.headers.authorization ?? '';
      answerJson(response, String(key).includes('refused') ? 401 : 200, {});
      return;
    }
    if (!provider) {
      // OpenRouter's description of a model is only available if the test has set a finite window.
      // JSON has no infinity, so the length would otherwise be sent as null.
      const isKnown = /^\/openrouter\/models\/.+\/endpoints$/.test(url) && this.window < Infinity;
      const endpoints = [{ context_length: this.window }];
      answerJson(response, isKnown ? 200 : 404, isKnown ? { data: { endpoints } } : {});
      return;
    }
    await Promise.all([sleep(this.answersAfterMs), this.held]);
    await this.#answer(provider[1], { url, headers: request.headers, body }, response);
  });

  constructor(script: Script) {
    this.#script = script;
  }

  async start(): Promise<Record<string, string>> {
    this.#server.listen(0, '127.0.0.1');
    await once(this.#server, 'listening');
    const { port } = this.#server.address() as AddressInfo;
    // Creates one variable for each provider, such as `VOSTREL_OPENAI_URL` with an address that
    // ends in `/openai`.
    return Object.fromEntries(
      Object.keys(PROVIDERS).map((name) => [
        `VOSTREL_${name.toUpperCase()}_URL`,
        `http://127.0.0.1:${port}/${name}`,
      ]),
    );
  }

  stop(): void {
    // Ends the streams that the fault `silence` has left open, which `close` alone would wait for.
    this.#server.closeAllConnections();
    this.#server.close();
  }

  /**
   * Answers one model request. The checks come before the script, so a rejected request never
   * reaches a script function, and it leaves no entry in `usage`.
   */
  async #answer(provider: Provider, request: ModelRequest, response: ServerResponse) {
    const body = JSON.parse(request.body) as Record<string, unknown>;
    const tokens = countTokens(body);
    if (tokens > this.window) {
      answerJson(response, 400, provider.refusal(provider.tooLong(tokens, this.window)));
      return;
    }
    // A rule function returns a message if the request breaks a rule. Keeping it in `brokenRules`
    // lets a test notice this even if the application handles the error.
    const brokenRule = await PROVIDER_RULES[provider.name]?.(body);
    if (brokenRule) {
      this.brokenRules.push(brokenRule);
      answerJson(response, 400, provider.refusal(brokenRule));
      return;
    }
    // Request 1 takes entry 0 of a list. Rejected requests count too: if request 1 is too long,
    // request 2 still takes entry 1.
    const n = this.requests.length;
    // A text that was refused before takes precedence over the script, whose step for this request
    // is skipped.
    const step = this.#refusedWords.isContainedIn(body)
      ? { fault: 'refusal' as const }
      : typeof this.#script === 'function'
        ? this.#script(request, n)
        : this.#script[n - 1];
    // Beyond the end of a list there is no step, and the model answers with a question mark.
    const { text = '', thoughts = '', calls = [], fault }: ModelStep = step ?? { text: '?' };
    if (typeof fault === 'object') {
      const { status, headers, message = 'No.' } = fault;
      answerJson(response, status, provider.refusal(message), headers);
      return;
    }
    // Remembered before the answer is sent, so that an immediate retry is refused too.
    if (fault === 'refusal') this.#refusedWords.add(body);
    // OpenAI refuses a prompt with an HTTP error if no text was produced yet. With text, the
    // refusal comes as the end reason of a stream, as it does for the other providers in both
    // cases.
    if (fault === 'refusal' && !text && provider.name === 'openai') {
      const message = 'Invalid prompt: your prompt was flagged. Please try again with another.';
      answerJson(response, 400, { error: { type: 'some_error', code: 'invalid_prompt', message } });
      return;
    }
    // Status 200 with HTML, as a network's sign-in page gives, so a client can't rely on the
    // status alone.
    if (fault === 'web-page') {
      response.writeHead(200, { 'Content-Type': 'text/html' });
      response.end('<!doctype html><title>Sign in to the network</title>');
      return;
    }
    // These three faults name an end reason. The others leave it null, so their events are built
    // like those of a complete answer.
    const cut = fault === 'length' || fault === 'refusal' || fault === 'unknown-end' ? fault : null;
    const written = calls.map(({ name, arguments: input }) => ({
      name,
      json: JSON.stringify(input),
    }));
    const last = written.at(-1);
    // An answer that ends early breaks off in the last call, leaving invalid JSON: `{"a":1}`
    // becomes `{"a"`. With `unknown-end` the arguments stay complete.
    if (cut && cut !== 'unknown-end' && last) last.json = last.json.slice(0, -3);
    // The cached part is limited to the size of the request, so that the uncached rest in
    // Anthropic's usage can't be negative. The shifted time decides which cached prompts have
    // expired.
    const usage = { tokens, cached: Math.min(tokens, this.#cache.read(body, this.#now())) };
    this.usage.push(usage);
    const told = { n, text: inPieces(text), thoughts, calls: written, cut, usage };
    const events = provider.stream(told).map(eventText);
    const unknown = provider.unknown.map((data) => eventText({ event: data.type, data }));
    // OpenRouter's format ends with this line. The other two end with their last event.
    const end = provider === PROVIDERS.openrouter ? 'data: [DONE]\n\n' : '';
    response.writeHead(200, { 'Content-Type': 'text/event-stream' });
    // Puts the unknown events before each regular one and after the last, so a client meets them
    // at every point of the stream, even before its first event.
    if (fault === 'unknown-events') {
      response.end([...events.flatMap((event) => [...unknown, event]), ...unknown, end].join(''));
      return;
    }
    // An answer without a fault, or with only an unusual end reason, is sent as a whole.
    if (!fault || cut) {
      response.end(events.join('') + end);
      return;
    }
    // Only `cut`, `short`, `silence` and `overloaded` get here. They send the first half, rounded
    // up: of Anthropic's eight events for the text `Hello`, these are the start of the message,
    // the start of the block and two of three pieces. For `silence` nothing follows, and the
    // connection stays open.
    response.write(events.slice(0, Math.ceil(events.length / 2)).join(''));
    // Closes the response properly, so only the missing last events tell the client that it is
    // incomplete.
    if (fault === 'short') response.end();
    if (fault === 'overloaded') {
      response.end(eventText({ event: provider.overload.type, data: provider.overload }) + end);
    }
    // Simulates a lost connection. Waits a moment first, so that the part of the response that is already written is
    // sent.
    if (fault === 'cut') setTimeout(() => response.destroy(), 20);
  }

  /**
   * Read at each call, so a change of `laterMs` affects the next request.
   */
  #now = () => Date.now() + this.laterMs;
}

/**
 * Writes one server-sent event. The empty line at its end is what completes it for the client.
 */
const eventText = ({ event, data }: { event?: string | undefined; data: unknown }) =>
  `${event ? `event: ${event}\n` : ''}data: ${JSON.stringify(data)}\n\n`;

function answerJson(
  response: ServerResponse,
  status: number,
  body: unknown,
  headers: Record<string, string> = {},
): void {
  // The headers given by a fault come last, so they can add to the content type or replace it.
  response.writeHead(status, { 'Content-Type': 'application/json', ...headers });
  response.end(JSON.stringify(body));
}
