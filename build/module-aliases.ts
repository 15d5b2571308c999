import { fileURLToPath } from 'node:url';

/**
 * Replaces the browser version of the package that decodes HTML entities, because that version needs `document`, which
 * web workers don't have.
 */
export const moduleAliases = {
  'decode-named-character-reference': fileURLToPath(
    import.meta.resolve('decode-named-character-reference'),
  ),
};

/**
 * The files in which Vite's development server searches for packages to bundle in advance. They include the web worker,
 * which can't start if its packages are found only later.
 */
export const pageEntries = [
  'index.html',
  fileURLToPath(new URL('../app/renderer/kit/highlight-worker.ts', import.meta.url)),
];
