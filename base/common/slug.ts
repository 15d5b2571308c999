/**
 * Converts a name to lowercase letters, digits and hyphens, which are allowed in all URLs and file names. The result is
 * empty if the name contains no such letters or digits.
 */
export const createSlug = (name: string, maxLength: number): string =>
  name
    .normalize('NFKD')
    .toLowerCase()
    .replace(/\p{M}/gu, '')
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, maxLength)
    .replace(/^-+|-+$/g, '');
