import { createHash } from 'node:crypto';

/**
 * Simulates the prompt caches of the providers. They store the beginning of a request up to each marked block for a
 * certain time.
 */

type Fields = Record<string, unknown>;

interface Block {
  text: string;
  keptMs?: number;
}

const HOUR_MS = 3_600_000;
const LASTS_MS: Record<string, number> = { '5m': 300_000, '1h': HOUR_MS };
const LOOKS_BACK = 20;
const CHARACTERS_PER_TOKEN = 4;
const PICTURE = 'x'.repeat(6_000);

const list = (value: unknown): Fields[] => (Array.isArray(value) ? (value as Fields[]) : []);

const plain = (value: unknown): string =>
  JSON.stringify(value, (key, part) => {
    if (key === 'cache_control') return undefined;
    const isFile = typeof part === 'string' && /^(data|url|image_url|file_data)$/.test(key);
    return isFile && part.length > PICTURE.length
      ? PICTURE + createHash('sha256').update(part).digest('hex')
      : part;
  });

export const countTokens = (value: unknown): number =>
  Math.ceil(plain(value).length / CHARACTERS_PER_TOKEN);

function markedBlock(part: Fields, role = ''): Block {
  const mark = part.cache_control as { ttl?: string } | undefined;
  return { text: role + plain(part), ...(mark ? { keptMs: LASTS_MS[mark.ttl ?? '5m'] } : {}) };
}

function blocksOf(body: Fields): Block[] {
  const { model, tools, system, messages, input, cache_control, thinking, output_config } = body;
  const blocks = [
    { text: plain([model, thinking, output_config]) },
    ...list(tools).map((tool) => markedBlock(tool)),
    ...list(system).map((part) => markedBlock(part)),
    ...list(messages ?? input).flatMap(({ content, ...message }) => [
      markedBlock(message),
      ...(Array.isArray(content) ? content : [{ text: content }]).map((part: Fields) =>
        markedBlock(part, String(message.role)),
      ),
    ]),
  ];
  const last = blocks.at(-1);
  if (last && cache_control) last.keptMs = markedBlock({ cache_control }).keptMs ?? HOUR_MS;
  return input ? blocks.map((block) => ({ ...block, keptMs: HOUR_MS })) : blocks;
}

export class PromptCache {
  readonly #kept = new Map<string, number>();

  /**
   * Simulates a provider's prompt cache: returns how many tokens of a request are already cached, and then caches the
   * whole request.
   */
  read(body: Fields, now: number): number {
    const digest = createHash('sha256');
    let characters = 0;
    const beginnings = blocksOf(body).map(({ text, keptMs }) => {
      digest.update(text);
      characters += text.length;
      return { key: digest.copy().digest('hex'), characters, keptMs };
    });
    const isKnown = ({ key }: { key: string }) => (this.#kept.get(key) ?? 0) > now;
    const known = beginnings.findLast(
      (beginning, index) =>
        isKnown(beginning) &&
        beginnings.slice(index, index + LOOKS_BACK + 1).some(({ keptMs }) => keptMs),
    );
    for (const { key, keptMs } of beginnings) if (keptMs) this.#kept.set(key, now + keptMs);
    return Math.floor((known?.characters ?? 0) / CHARACTERS_PER_TOKEN);
  }
}
