import sharp from 'sharp';

/**
 * The rules of the providers for requests: the types, sizes and number of images, the order of messages, and the known
 * fields. Each rule returns the provider's error message, or null for a valid request.
 */

type Fields = Record<string, unknown>;
type Rule = (body: Fields) => string | null | Promise<string | null>;

const list = (value: unknown): Fields[] => (Array.isArray(value) ? (value as Fields[]) : []);
const MB = 1024 * 1024;

function unknownField(body: Fields, known: string): string | null {
  const names = new Set(known.split(' '));
  const name = Object.keys(body).find((key) => !names.has(key));
  return name ? `${name}: Extra inputs are not permitted` : null;
}

async function first(checks: Iterable<string | null | Promise<string | null>>) {
  for (const check of checks) {
    const found = await check;
    if (found) return found;
  }
  return null;
}

const PICTURES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'];

async function pictureFault(data: string, mediaType: string, longestSide: number) {
  if (!PICTURES.includes(mediaType)) {
    return `image.source.media_type: Input should be ${PICTURES.join(', ')}`;
  }
  if (data.length > 5 * MB) return `image exceeds 5 MB maximum: ${data.length} bytes > ${5 * MB}`;
  const found = await sharp(Buffer.from(data, 'base64'))
    .metadata()
    .catch(() => null);
  if (!found) return 'Could not process image';
  if (`image/${found.format}` !== mediaType) {
    return `Image does not match the provided media type ${mediaType}`;
  }
  return Math.max(found.width, found.height) > longestSide
    ? `At least one of the image dimensions exceed max allowed size: ${longestSide} pixels`
    : null;
}

const documentFault = (data: string) =>
  Buffer.from(data.slice(0, 8), 'base64').toString().startsWith('%PDF')
    ? null
    : 'The PDF specified was not valid.';

/** Splits a `data:` URL into its media type and its content. */
function readAddress(address: unknown): { mediaType: string; data: string } {
  const [, mediaType = '', data = ''] = /^data:([^;]+);base64,(.*)$/s.exec(String(address)) ?? [];
  return { mediaType, data };
}

// --- Anthropic ---

const blocksOf = ({ content }: Fields): Fields[] =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : list(content);

const withInner = (block: Fields): Fields[] =>
  block.type === 'tool_result' ? [block, ...list(block.content)] : [block];

function anthropicOrder(messages: Fields[]): string | null {
  let open: unknown[] = [];
  for (const [index, message] of messages.entries()) {
    const blocks = blocksOf(message);
    if (blocks.length === 0) return `messages.${index}: content must be non-empty`;
    if (blocks.some(({ type, text }) => type === 'text' && !String(text).trim())) {
      return `messages.${index}: text content blocks must contain non-whitespace text`;
    }
    const results = blocks.filter(({ type }) => type === 'tool_result');
    const answered = results.map(({ tool_use_id }) => tool_use_id);
    const missing = open.find((id) => !answered.includes(id));
    if (missing) {
      return `messages.${index}: \`tool_use\` ids were found without \`tool_result\` blocks immediately after: ${missing}`;
    }
    if (answered.some((id) => !open.includes(id))) {
      return `messages.${index}: unexpected \`tool_use_id\` found in \`tool_result\` blocks`;
    }
    if (blocks.findLastIndex(({ type }) => type === 'tool_result') >= results.length) {
      return `messages.${index}: \`tool_result\` blocks must come first`;
    }
    if (message.role === 'assistant' && /thinking/.test(String(blocks.at(-1)?.type))) {
      return `messages.${index}: The final block in an assistant message cannot be \`thinking\`.`;
    }
    open = blocks.filter(({ type }) => type === 'tool_use').map(({ id }) => id);
  }
  return messages.at(-1)?.role === 'user' ? null : 'The conversation must end with a user message.';
}

function cacheMarkFault(blocks: Fields[]): string | null {
  const marks = blocks.flatMap(({ cache_control }) =>
    cache_control ? [cache_control as Fields] : [],
  );
  if (marks.length > 4) {
    return `A maximum of 4 blocks with cache_control may be provided. Found ${marks.length}.`;
  }
  const lasting = marks.map(({ ttl = '5m' }) => ttl);
  return lasting.lastIndexOf('1h') > lasting.indexOf('5m') && lasting.includes('5m')
    ? "a ttl='1h' cache_control block must not come after a ttl='5m' cache_control block"
    : null;
}

const anthropic: Rule = async (body) => {
  const messages = list(body.messages);
  const blocks = messages.flatMap(blocksOf).flatMap(withInner);
  const pictures = blocks.filter(({ type }) => type === 'image');
  return await first([
    unknownField(
      body,
      'model max_tokens system messages tools tool_choice stream thinking output_config cache_control',
    ),
    anthropicOrder(messages),
    cacheMarkFault([...list(body.tools), ...list(body.system), ...blocks]),
    pictures.length > 100 ? 'Too many images: at most 100 are allowed' : null,
    ...pictures.map(({ source }) => {
      const { data, media_type } = source as Fields;
      return pictureFault(String(data), String(media_type), pictures.length > 20 ? 2_000 : 8_000);
    }),
    ...blocks
      .filter(({ type }) => type === 'document')
      .map(({ source }) => documentFault(String((source as Fields).data))),
  ]);
};

// --- OpenAI ---

function openaiOrder(items: Fields[]): string | null {
  const ids = (type: string) =>
    items.filter((item) => item.type === type).map(({ call_id }) => call_id);
  const outputs = ids('function_call_output');
  const missing = ids('function_call').find((id) => !outputs.includes(id));
  if (missing) return `No tool output found for function call ${missing}.`;
  const bare = items.find(
    ({ type }, index) =>
      type === 'reasoning' &&
      !(
        items[index + 1]?.role === 'assistant' ||
        /call$|reasoning/.test(String(items[index + 1]?.type))
      ),
  );
  return bare
    ? `Item '${bare.id}' of type 'reasoning' was provided without its required following item.`
    : null;
}

function strictFault({ name, strict, parameters }: Fields): string | null {
  const { properties = {}, required = [] } = parameters as {
    properties?: Fields;
    required?: string[];
  };
  return strict !== false && Object.keys(properties).some((key) => !required.includes(key))
    ? `Invalid schema for function '${name}': 'required' must include every key in properties.`
    : null;
}

const openai: Rule = async (body) => {
  const items = list(body.input);
  const parts = items.flatMap(({ content, output }) => [...list(content), ...list(output)]);
  return await first([
    unknownField(
      body,
      'model input instructions store prompt_cache_key tools tool_choice stream reasoning include',
    ),
    openaiOrder(items),
    ...list(body.tools).map(strictFault),
    ...parts.map(({ type, image_url, file_data }) => {
      if (type === 'input_file') return documentFault(readAddress(file_data).data);
      if (type !== 'input_image') return null;
      const { data, mediaType } = readAddress(image_url);
      return pictureFault(data, mediaType, 8_000);
    }),
  ]);
};

// --- OpenRouter ---

function openrouterOrder(messages: Fields[]): string | null {
  let open: unknown[] = [];
  for (const { role, tool_calls, tool_call_id, content } of messages) {
    if (role === 'tool' && !open.includes(tool_call_id)) {
      return "messages with role 'tool' must be a response to a preceeding message with 'tool_calls'";
    }
    if (role !== 'tool' && open.length > 0) return `No result for the tool call ${open[0]}`;
    open =
      role === 'tool'
        ? open.filter((id) => id !== tool_call_id)
        : list(tool_calls).map(({ id }) => id);
    if (role === 'assistant' && !content && open.length === 0) return 'An answer without content';
  }
  return null;
}

const openrouter: Rule = async (body) => {
  const messages = list(body.messages);
  const parts = messages.flatMap(({ content }) => list(content));
  return await first([
    unknownField(
      body,
      'model messages tools tool_choice stream reasoning cache_control stream_options usage max_tokens',
    ),
    openrouterOrder(messages),
    String(body.model).startsWith('anthropic/') &&
    messages.some(({ cache_control }) => cache_control)
      ? 'cache_control: not on a message'
      : null,
    ...parts.map(({ type, image_url, file }) => {
      if (type === 'file') return documentFault(readAddress((file as Fields).file_data).data);
      if (type !== 'image_url') return null;
      const { data, mediaType } = readAddress((image_url as Fields).url);
      return pictureFault(data, mediaType, 2_000);
    }),
  ]);
};

const textsOf = (value: unknown): string[] => {
  if (typeof value === 'string') return [value];
  if (Array.isArray(value)) return value.flatMap(textsOf);
  const { text, content, output } = (value ?? {}) as Fields;
  return [text, content, output].flatMap((part) => (part ? textsOf(part) : []));
};

const isFromModel = ({ role, type }: Fields): boolean =>
  role === 'assistant' || type === 'function_call' || type === 'reasoning';
const isFromClient = ({ role }: Fields): boolean => role !== 'system' && role !== 'developer';

/**
 * Stores the texts that a provider has refused to answer. The provider also refuses all later requests that contain
 * them.
 */
export class RefusedTexts {
  readonly #words: string[] = [];

  add({ messages, input }: Fields): void {
    const told = list(messages ?? input);
    const begin = told.findLastIndex(isFromModel) + 1;
    this.#words.push(...told.slice(begin).filter(isFromClient).flatMap(textsOf));
  }

  isContainedIn({ messages, input }: Fields): boolean {
    const texts = list(messages ?? input).flatMap(textsOf);
    return this.#words.some((words) => texts.some((text) => text.includes(words)));
  }
}

export const PROVIDER_RULES: Record<string, Rule> = { anthropic, openai, openrouter };
