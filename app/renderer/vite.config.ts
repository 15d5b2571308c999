import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin, runnerImport } from 'vite';
import { moduleAliases, pageEntries } from '../../build/module-aliases.ts';

const root = `${import.meta.dirname}/../..`;

/** Answers the page's settings while it is being developed, as the main process does afterwards. */
function windowSettings(): Plugin {
  return {
    name: 'window-settings',
    async configureServer({ middlewares }) {
      const { module } = await runnerImport<typeof import('../shared/window-settings')>(
        `${root}/app/shared/window-settings.ts`,
      );
      middlewares.use(module.WINDOW_SETTINGS_PATH, (_request, response) => {
        response.setHeader('Content-Type', 'text/javascript');
        response.end(module.createWindowSettingsScript(process.env));
      });
    },
  };
}

export default defineConfig({
  root: `${import.meta.dirname}/frame`,
  cacheDir: `${root}/node_modules/.vite-window`,
  resolve: { alias: moduleAliases },
  plugins: [react(), windowSettings()],
  // Where the main process looks for the page unless it is told otherwise.
  server: { host: '127.0.0.1', port: 5174, strictPort: true, fs: { allow: [root] } },
  // Diagrams load their kinds one by one.
  worker: { format: 'es' },
  optimizeDeps: { entries: pageEntries, include: ['mermaid'] },
  build: {
    outDir: `${root}/dist/release/renderer`,
    emptyOutDir: true,
    target: 'chrome120',
    // The page's policy takes fonts from files alone.
    assetsInlineLimit: 0,
    // The page comes from this computer's disk, not over a network.
    chunkSizeWarningLimit: 10_000,
    sourcemap: true,
    rolldownOptions: {
      treeshake: {
        // Else whoever takes one piece of the kit takes all of it, and the first paint waits for that.
        moduleSideEffects: [{ test: /\/app\/renderer\/kit\/.*\.tsx?$/, sideEffects: false }],
      },
    },
  },
});
