import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

const repository = `${import.meta.dirname}/../../../..`;

export default defineConfig({
  root: import.meta.dirname,
  cacheDir: `${repository}/node_modules/.vite-kit`,
  plugins: [react()],
  build: { outDir: `${repository}/dist/kit`, emptyOutDir: true },
});
