/*
 * Configures Vite for the frontend folder, and forwards requests under /api to the local server so
 * that the page can use relative addresses.
 */
import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

const API_PORT = process.env.API_PORT ?? '8000';

export default defineConfig({
  root: 'frontend',
  plugins: [react()],
  resolve: {
    alias: { '@': fileURLToPath(new URL('./frontend/src', import.meta.url)) },
  },
  server: { proxy: { '/api': `http://127.0.0.1:${API_PORT}` } },
});
