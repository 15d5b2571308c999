import type { Context, MiddlewareHandler } from 'hono';
import type { z } from 'zod';
import { type CloudEnvironment, CloudError } from './service-module';
import { NestedTooDeeplyError, parseUntrustedJson } from './parse-untrusted-json';

/**
 * Lets no route begin before the whole body is here. A sender can take minutes over it, and rights and
 * records that were read before would be old by then.
 */
export const receiveBody: MiddlewareHandler<CloudEnvironment> = async (c, next) => {
  const parts: Buffer[] = [];
  for await (const part of c.env.incoming) parts.push(part);
  c.set('body', Buffer.concat(parts));
  await next();
};

/** The request's JSON as the schema describes it; an empty body counts as an empty record. */
export function readBody<Schema extends z.ZodType>(
  c: Context<CloudEnvironment>,
  schema: Schema,
): z.output<Schema> {
  const text = new TextDecoder().decode(c.get('body'));
  let value: unknown;
  try {
    value = text.trim() === '' ? {} : parseUntrustedJson(text);
  } catch (error) {
    if (error instanceof NestedTooDeeplyError) {
      throw new CloudError(422, 'invalid_request', 'The request is nested too deeply.');
    }
    throw new CloudError(400, 'invalid_json', 'The request is not valid JSON.');
  }
  return validate(schema, value);
}

export function readQuery<Schema extends z.ZodType>(c: Context, schema: Schema): z.output<Schema> {
  return validate(schema, c.req.query());
}

/** What people can do themselves by what they type is told in their own words. */
function faultIn(issue: z.core.$ZodIssue | undefined): string {
  if (!issue) return 'The request is not valid.';
  if (issue.code === 'too_big' && issue.origin === 'string') {
    return `This text is too long. It can have ${issue.maximum} characters.`;
  }
  const place = issue.path.join('.');
  return place ? `${place}: ${issue.message}` : issue.message;
}

/** What the schema makes of a value, or a refusal that names the first fault. */
export function validate<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> {
  const result = schema.safeParse(value);
  if (result.success) return result.data;
  throw new CloudError(422, 'invalid_request', faultIn(result.error.issues[0]));
}
