import type { EnvVarSpec } from '../../../contract/env-requests';

export const ENV_NAME_RE = /^[A-Za-z_][A-Za-z0-9_]*$/;
export const MOST_VARIABLES = 64;
const MOST_CHARACTERS = 4096;

export const isBoundedText = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= MOST_CHARACTERS;

const shortened = (value: unknown): string =>
  typeof value === 'string' ? value.slice(0, MOST_CHARACTERS) : '';

type GivenSpec = Partial<Record<keyof EnvVarSpec, unknown>>;

/** Each variable once, and no more than a card can hold. */
export function uniqueSpecs(given: readonly GivenSpec[]): EnvVarSpec[] {
  const specs = new Map<string, EnvVarSpec>();
  for (const { name, description, example, required, secret } of given) {
    const trimmed = typeof name === 'string' ? name.trim() : '';
    if (!ENV_NAME_RE.test(trimmed) || specs.has(trimmed)) continue;
    specs.set(trimmed, {
      name: trimmed,
      description: shortened(description),
      example: shortened(example),
      ...(typeof required === 'boolean' && { required }),
      secret: secret !== false,
    });
    if (specs.size === MOST_VARIABLES) break;
  }
  return [...specs.values()];
}
