/*
 * Serves and builds this folder as its own Vite root, with the cache and output in the
 * repository's top folder.
 */
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

const repository = `${import.meta.dirname}/../../../../..`;

export default defineConfig({
  root: import.meta.dirname,
  cacheDir: `${repository}/node_modules/.vite-scrolling`,
  plugins: [react()],
  build: { outDir: `${repository}/dist/scrolling`, emptyOutDir: true },
});
