/** A name in letters and digits that every address and file can have; empty where it has none of them. */
export const plainLabel = (name: string, longest: number): string =>
  name
    .normalize('NFKD')
    .toLowerCase()
    .replace(/\p{M}/gu, '')
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, longest)
    .replace(/^-+|-+$/g, '');
