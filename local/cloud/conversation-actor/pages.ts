import type { Context } from 'hono';
import { type CloudEnvironment, CloudError } from '../service-module';

const LARGEST_PAGE = 200;

/** Reads a whole number from the query, or returns the fallback if it is missing. */
export function readNumberFromQuery<T>(
  c: Context<CloudEnvironment>,
  name: string,
  fallback: T,
): number | T {
  const text = c.req.query(name);
  if (text === undefined) return fallback;
  if (!/^\d{1,15}$/.test(text))
    throw new CloudError(422, 'invalid_request', `${name} must be a whole number.`);
  return Number(text);
}

/** Reads how many entries are requested, limited to the largest page size. */
export const readPageSizeFromQuery = (
  c: Context<CloudEnvironment>,
  name: string,
  fallback: number,
) => Math.min(readNumberFromQuery(c, name, fallback), LARGEST_PAGE);

/** Responds with text that is already JSON. */
export const respondWithJsonText = (c: Context, text: string) =>
  c.body(text, 200, { 'Content-Type': 'application/json' });
