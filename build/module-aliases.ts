import { fileURLToPath } from 'node:url';

/** Entities of markup are decoded with the page's document otherwise, which a worker lacks. */
export const moduleAliases = {
  'decode-named-character-reference': fileURLToPath(
    import.meta.resolve('decode-named-character-reference'),
  ),
};
