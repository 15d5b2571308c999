/*
 * Serves and builds the sample page by itself, with its cache and output kept apart under the
 * repository's root.
 */
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { moduleAliases, pageEntries } from '../../../../build/module-aliases.ts';

const repository = `${import.meta.dirname}/../../../..`;

/**
 * Vite empties an output directory outside its root only when emptyOutDir is set explicitly.
 */
export default defineConfig({
  root: import.meta.dirname,
  cacheDir: `${repository}/node_modules/.vite-changes`,
  resolve: { alias: moduleAliases },
  plugins: [react()],
  worker: { format: 'es' },
  optimizeDeps: { entries: pageEntries },
  build: { outDir: `${repository}/dist/changes`, emptyOutDir: true },
});
