import { readFile } from 'node:fs/promises';
import type { z } from 'zod';

/** Null for a file that is missing, unreadable or not what it should be. */
export async function readRecord<Schema extends z.ZodType>(
  path: string,
  schema: Schema,
): Promise<z.output<Schema> | null> {
  try {
    return schema.parse(JSON.parse(await readFile(path, 'utf8')));
  } catch {
    return null;
  }
}
