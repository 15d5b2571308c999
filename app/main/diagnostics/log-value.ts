import { formatWithOptions, type InspectOptions, inspect } from 'node:util';

/** How much of a value a log line shows. */
export const INSPECT_OPTIONS: InspectOptions = {
  depth: 6,
  breakLength: 120,
  compact: 2,
  maxArrayLength: 100,
  maxStringLength: 10_000,
};

const describeError = (error: Error) => error.stack || `${error.name}: ${error.message}`;

export function formatValue(value: unknown): string {
  if (value instanceof Error) return describeError(value);
  return typeof value === 'string' ? value : inspect(value, INSPECT_OPTIONS);
}

/** What a console call says, in one text. */
export function formatConsoleArguments(values: readonly unknown[]): string {
  if (values.length === 0) return '(no arguments)';
  const plain = values.map((value) => (value instanceof Error ? describeError(value) : value));
  return formatWithOptions(INSPECT_OPTIONS, ...plain);
}
