/*
 * Configures Vite to serve and build this folder as a separate page.
 */
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { moduleAliases, pageEntries } from '../../../../build/module-aliases.ts';

const repository = `${import.meta.dirname}/../../../..`;

/**
 * `emptyOutDir` is set because Vite doesn't by default empty an output folder outside `root`.
 */
export default defineConfig({
  root: import.meta.dirname,
  cacheDir: `${repository}/node_modules/.vite-kit`,
  resolve: { alias: moduleAliases },
  plugins: [react()],
  optimizeDeps: { entries: pageEntries },
  build: { outDir: `${repository}/dist/kit`, emptyOutDir: true },
});
