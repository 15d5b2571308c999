import { z } from 'zod';

/** Creates a schema for a field that may be missing or null. Both result in null. */
export const optional = <Schema extends z.ZodType>(schema: Schema) =>
  schema.nullish().transform((value) => value ?? null);

/** The schema for an email address. It is converted to the form in which accounts and invitations are compared. */
export const emailAddress = z.string().trim().toLowerCase().max(320).pipe(z.email());
