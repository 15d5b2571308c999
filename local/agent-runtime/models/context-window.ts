import { type ProviderName, getProviderUrl } from './providers';

/** Most models hold at least this many tokens. */
export const DEFAULT_CONTEXT_WINDOW = 200_000;
const TIMEOUT_MS = 10_000;

/** By provider and name. What a model holds does not change while this process lives. */
const known = new Map<string, number>();

type Fields = Record<string, unknown>;

function windowIn(provider: ProviderName, answer: Fields): number {
  if (provider === 'anthropic') return Number(answer.max_input_tokens);
  // Several hosts offer the same model; any of them may answer.
  const endpoints = (answer.data as Fields | undefined)?.endpoints;
  const lengths = Array.isArray(endpoints)
    ? endpoints.map((endpoint: Fields) => Number(endpoint.context_length)).filter((n) => n > 0)
    : [];
  return Math.min(...lengths);
}

/** How many tokens a model takes: what its provider says, or what it refused to take. */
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

  /** Never fails: a provider that does not tell leaves it at the usual size. */
  async requestSize(apiKey: string): Promise<void> {
    // OpenAI tells nobody.
    if (known.has(this.#key) || this.provider === 'openai') return;
    const path = this.model.split('/').map(encodeURIComponent).join('/');
    const suffix = this.provider === 'openrouter' ? '/endpoints' : '';
    const headers: Record<string, string> =
      this.provider === 'anthropic'
        ? { 'x-api-key': apiKey, 'anthropic-version': '2023-06-01' }
        : { Authorization: `Bearer ${apiKey}` };
    try {
      const response = await fetch(`${getProviderUrl(this.provider)}/models/${path}${suffix}`, {
        headers,
        redirect: 'error',
        signal: AbortSignal.timeout(TIMEOUT_MS),
      });
      this.setTokens(windowIn(this.provider, (await response.json()) as Fields));
    } catch {
      // The provider's refusal of a request that is too long will tell.
    }
  }
}
