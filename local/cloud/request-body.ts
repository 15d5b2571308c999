import type { Context } from 'hono';
import type { z } from 'zod';
import { CloudError } from './area';

/** The request's JSON as the schema describes it; an empty body counts as an empty record. */
export async function readBody<Schema extends z.ZodType>(
  c: Context,
  schema: Schema,
): Promise<z.output<Schema>> {
  const text = await c.req.text();
  let value: unknown;
  try {
    value = text.trim() === '' ? {} : JSON.parse(text);
  } catch {
    throw new CloudError(400, 'invalid_json', 'The request is not valid JSON.');
  }
  return accept(schema, value);
}

export function readQuery<Schema extends z.ZodType>(c: Context, schema: Schema): z.output<Schema> {
  return accept(schema, c.req.query());
}

function accept<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> {
  const result = schema.safeParse(value);
  if (result.success) return result.data;
  const issue = result.error.issues[0];
  const place = issue?.path.join('.');
  throw new CloudError(
    422,
    'invalid_request',
    place ? `${place}: ${issue?.message}` : (issue?.message ?? 'The request is not valid.'),
  );
}
