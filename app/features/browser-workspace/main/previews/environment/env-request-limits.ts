/*
 * Sets the limits for requested environment variables and turns untyped input into specs that keep
 * them. Both new and saved requests go through `uniqueSpecs`.
 */
import type { EnvVarSpec } from '../../../contract/env-requests';

export const ENV_NAME_RE = /^[A-Za-z_][A-Za-z0-9_]*$/;
export const MAX_VARIABLES = 64;
const MAX_CHARACTERS = 4096;

export const isNonEmptyTextUpTo4096Characters = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= MAX_CHARACTERS;

const truncate = (value: unknown): string =>
  typeof value === 'string' ? value.slice(0, MAX_CHARACTERS) : '';

type GivenSpec = Partial<Record<keyof EnvVarSpec, unknown>>;

/** Returns the valid variables without duplicates, limited to the number that one request can have. */
export function uniqueSpecs(variables: readonly GivenSpec[]): EnvVarSpec[] {
  const specs = new Map<string, EnvVarSpec>();
  for (const { name, description, example, required, secret } of variables) {
    const trimmed = typeof name === 'string' ? name.trim() : '';
    // The first variable with a name wins. For example, " KEY " and "KEY" are the same variable
    // after trimming.
    if (!ENV_NAME_RE.test(trimmed) || specs.has(trimmed)) continue;
    // Overlong texts are cut and other types become empty. A variable counts as secret unless
    // `secret` is exactly `false`.
    specs.set(trimmed, {
      name: trimmed,
      description: truncate(description),
      example: truncate(example),
      ...(typeof required === 'boolean' && { required }),
      secret: secret !== false,
    });
    if (specs.size === MAX_VARIABLES) break;
  }
  return [...specs.values()];
}
