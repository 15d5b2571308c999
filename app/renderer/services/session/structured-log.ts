/** Converts an error to a plain object that can be written as JSON. */
export function errorForLog(value: unknown): unknown {
  if (!(value instanceof Error)) return value;
  const { name, message, stack, cause } = value;
  return { name, message, stack, ...(cause !== undefined && { cause: errorForLog(cause) }) };
}

export function logStructured(
  message: string,
  details: unknown,
  level: 'info' | 'warn' | 'error' = 'info',
): void {
  console[level](`${message} ${JSON.stringify(details, null, 2)}`);
}
