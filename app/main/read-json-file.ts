import { readFile } from 'node:fs/promises';
import type { z } from 'zod';

/** Reads a JSON file. Returns null if it is missing, unreadable or doesn't match the schema. */
export async function readJsonFile<Schema extends z.ZodType>(
  path: string,
  schema: Schema,
): Promise<z.output<Schema> | null> {
  try {
    return schema.parse(JSON.parse(await readFile(path, 'utf8')));
  } catch {
    return null;
  }
}
