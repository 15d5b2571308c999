import { z } from 'zod';

/** What a request may leave out or give as null; both arrive as null. */
export const optional = <Schema extends z.ZodType>(schema: Schema) =>
  schema.nullish().transform((value) => value ?? null);

/** An e-mail address in the form in which accounts and invitations are compared. */
export const emailAddress = z.string().trim().toLowerCase().max(320).pipe(z.email());
