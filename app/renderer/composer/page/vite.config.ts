/*
 * Serves and builds the page in this folder, keeping its cache and output in folders at the
 * repository's top.
 */
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

const repository = `${import.meta.dirname}/../../../..`;

export default defineConfig({
  root: import.meta.dirname,
  cacheDir: `${repository}/node_modules/.vite-composer`,
  plugins: [react()],
  build: { outDir: `${repository}/dist/composer`, emptyOutDir: true },
});
