import { fileURLToPath } from 'node:url';

/** Entities of markup are decoded with the page's document otherwise, which a worker lacks. */
export const moduleAliases = {
  'decode-named-character-reference': fileURLToPath(
    import.meta.resolve('decode-named-character-reference'),
  ),
};

/**
 * Where a page's packages are looked for before it is served from its sources. A worker whose packages
 * are found only when it starts does not start.
 */
export const pageEntries = [
  'index.html',
  fileURLToPath(new URL('../app/renderer/kit/highlight-worker.ts', import.meta.url)),
];
