import { formatWithOptions, type InspectOptions, inspect } from 'node:util';

/** Limits how much of a value appears in the log. */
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

/** Formats the arguments of a console call as a single string. */
export function formatConsoleArguments(values: readonly unknown[]): string {
  if (values.length === 0) return '(no arguments)';
  const plain = values.map((value) => (value instanceof Error ? describeError(value) : value));
  return formatWithOptions(INSPECT_OPTIONS, ...plain);
}
