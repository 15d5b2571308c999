import type { Context, MiddlewareHandler } from 'hono';
import type { z } from 'zod';
import { NestedTooDeeplyError, parseUntrustedJson } from './parse-untrusted-json';
import { type CloudEnvironment, CloudError } from './service-module';

/**
 * Receives the whole request body before any route runs. An upload can take minutes. If a route waited for it, the
 * permissions and data that the route had read before could be outdated.
 */
export const readWholeBodyBeforeRoutes: MiddlewareHandler<CloudEnvironment> = async (c, next) => {
  const parts: Buffer[] = [];
  for await (const part of c.env.incoming) parts.push(part);
  c.set('body', Buffer.concat(parts));
  await next();
};

/** Parses the request body as JSON and validates it. An empty body counts as an empty object. */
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
      throw new CloudError(
        422,
        'invalid_request',
        'The request’s JSON has too many nested levels.',
      );
    }
    throw new CloudError(400, 'invalid_json', 'The request is not valid JSON.');
  }
  return validate(schema, value);
}

export function readQuery<Schema extends z.ZodType>(c: Context, schema: Schema): z.output<Schema> {
  return validate(schema, c.req.query());
}

/** Describes a validation error. Uses simple words for errors that users can correct themselves. */
function describeValidationError(issue: z.core.$ZodIssue | undefined): string {
  if (!issue) return 'The request is not valid.';
  if (issue.code === 'too_big' && issue.origin === 'string') {
    return `This text is too long. The maximum is ${issue.maximum} characters.`;
  }
  if (issue.code === 'invalid_format' && issue.format === 'email') {
    return 'This email address is not valid.';
  }
  const fieldPath = issue.path.join('.');
  return fieldPath ? `${fieldPath}: ${issue.message}` : issue.message;
}

/** Validates a value, and returns the schema's output. Throws an error that describes the first problem. */
export function validate<Schema extends z.ZodType>(
  schema: Schema,
  value: unknown,
): z.output<Schema> {
  const result = schema.safeParse(value);
  if (result.success) return result.data;
  throw new CloudError(422, 'invalid_request', describeValidationError(result.error.issues[0]));
}
