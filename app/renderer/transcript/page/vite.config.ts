import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

const repository = `${import.meta.dirname}/../../../..`;

export default defineConfig({
  root: import.meta.dirname,
  cacheDir: `${repository}/node_modules/.vite-transcript`,
  plugins: [react()],
  // Diagrams load their kinds one by one.
  worker: { format: 'es' },
  build: { outDir: `${repository}/dist/transcript`, emptyOutDir: true },
});
