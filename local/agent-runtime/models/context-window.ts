import { getModelApiUrl, type ProviderName } from './providers';

/** The size of the context window that is assumed for unknown models. Most models accept at least this many tokens. */
export const DEFAULT_CONTEXT_WINDOW = 200_000;
const TIMEOUT_MS = 10_000;

/**
 * The known sizes of context windows in tokens, by provider and model name. They don't change while this process is
 * running.
 */
const known = new Map<string, number>();

type Fields = Record<string, unknown>;

function windowIn(provider: ProviderName, answer: Fields): number {
  if (provider === 'anthropic') return Number(answer.max_input_tokens);
  const endpoints = (answer.data as Fields | undefined)?.endpoints;
  const lengths = Array.isArray(endpoints)
    ? endpoints.map((endpoint: Fields) => Number(endpoint.context_length)).filter((n) => n > 0)
    : [];
  // OpenRouter may forward a request to any provider of the model, so the smallest of their context windows applies.
  return Math.min(...lengths);
}

/** The maximum number of tokens that a model accepts, according to its provider. */
export class ContextWindow {
  readonly #key: string;

  constructor(
    readonly provider: ProviderName,
    readonly model: string,
  ) {
    this.#key = `${provider}/${model}`;
  }

  get tokens(): number {
    return known.get(this.#key) ?? DEFAULT_CONTEXT_WINDOW;
  }

  setTokens(tokens: number): void {
    if (tokens > 0 && Number.isFinite(tokens)) known.set(this.#key, tokens);
  }

  /**
   * Asks the provider for the size of the context window. Never throws an error: if the provider doesn't return a size,
   * the default stays in use.
   */
  async requestSize(apiKey: string): Promise<void> {
    // Doesn't ask OpenAI, because its API doesn't return the size of a model's context window.
    if (known.has(this.#key) || this.provider === 'openai') return;
    const path = this.model.split('/').map(encodeURIComponent).join('/');
    const suffix = this.provider === 'openrouter' ? '/endpoints' : '';
    const headers: Record<string, string> =
      this.provider === 'anthropic'
        ? { 'x-api-key': apiKey, 'anthropic-version': '2023-06-01' }
        : { Authorization: `Bearer ${apiKey}` };
    try {
      const response = await fetch(`${getModelApiUrl(this.provider)}/models/${path}${suffix}`, {
        headers,
        redirect: 'error',
        signal: AbortSignal.timeout(TIMEOUT_MS),
      });
      this.setTokens(windowIn(this.provider, (await response.json()) as Fields));
    } catch {}
  }
}
