import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

const folder = (path: string) => fileURLToPath(new URL(path, import.meta.url));

export default defineConfig({
  root: folder('.'),
  cacheDir: folder('../../../../node_modules/.vite-kit'),
  plugins: [react()],
  build: { outDir: folder('../../../../dist/kit'), emptyOutDir: true },
});
