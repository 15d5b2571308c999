import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { moduleAliases, pageEntries } from '../../../../build/module-aliases.ts';

const repository = `${import.meta.dirname}/../../../..`;

export default defineConfig({
  root: import.meta.dirname,
  cacheDir: `${repository}/node_modules/.vite-transcript`,
  resolve: { alias: moduleAliases },
  plugins: [react()],
  // The diagram renderer loads each type of diagram on demand, which requires ES modules.
  worker: { format: 'es' },
  optimizeDeps: { entries: pageEntries, include: ['mermaid'] },
  build: { outDir: `${repository}/dist/transcript`, emptyOutDir: true },
});
