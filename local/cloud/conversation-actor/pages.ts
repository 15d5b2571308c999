import type { Context } from 'hono';
import { type CloudEnvironment, CloudError } from '../service-module';

const LARGEST_PAGE = 200;

/** A whole number of the query, or the fallback when it is not given. */
export function readNumberFromQuery<T>(c: Context<CloudEnvironment>, name: string, fallback: T): number | T {
  const text = c.req.query(name);
  if (text === undefined) return fallback;
  if (!/^\d{1,15}$/.test(text))
    throw new CloudError(422, 'invalid_request', `${name} must be a whole number.`);
  return Number(text);
}

/** How many entries are asked for, as many as one page may have. */
export const readPageSizeFromQuery = (c: Context<CloudEnvironment>, name: string, usual: number) =>
  Math.min(readNumberFromQuery(c, name, usual), LARGEST_PAGE);

/** For what is written as JSON already. */
export const respondWithJsonText = (c: Context, text: string) =>
  c.body(text, 200, { 'Content-Type': 'application/json' });
