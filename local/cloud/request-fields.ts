import { z } from 'zod';

/** Creates a schema for a field that may be missing or null. Both result in null. */
export const optional = <Schema extends z.ZodType>(schema: Schema) =>
  schema.nullish().transform((value) => value ?? null);

/**
 * The schema for an email address. Converts it to lower case, so that it can be compared with the addresses of accounts
 * and invitations.
 */
export const emailAddress = z.string().trim().toLowerCase().max(320).pipe(z.email());
