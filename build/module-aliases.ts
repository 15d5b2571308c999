import { fileURLToPath } from 'node:url';

/**
 * Replaces the browser version of a package that decodes HTML entities. It needs `document`, which web workers don't
 * have.
 */
export const moduleAliases = {
  'decode-named-character-reference': fileURLToPath(
    import.meta.resolve('decode-named-character-reference'),
  ),
};

/**
 * The files in which Vite searches for packages to prepare before it serves the page. They include the worker, which
 * can't start if its packages are found only afterwards.
 */
export const pageEntries = [
  'index.html',
  fileURLToPath(new URL('../app/renderer/kit/highlight-worker.ts', import.meta.url)),
];
