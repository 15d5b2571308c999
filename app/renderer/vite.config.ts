import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin, runnerImport } from 'vite';
import { moduleAliases, pageEntries } from '../../build/module-aliases.ts';

const root = `${import.meta.dirname}/../..`;

/** Serves the page's settings during development. In the built application, the main process does that. */
function windowSettings(): Plugin {
  return {
    name: 'window-settings',
    async configureServer({ middlewares }) {
      const { module } = await runnerImport<typeof import('../shared/window-settings')>(
        `${root}/app/shared/window-settings.ts`,
      );
      middlewares.use(module.WINDOW_SETTINGS_PATH, (_request, response) => {
        response.setHeader('Content-Type', 'text/javascript');
        response.end(module.createScriptThatDefinesWindowSettings(process.env));
      });
    },
  };
}

export default defineConfig({
  root: `${import.meta.dirname}/frame`,
  cacheDir: `${root}/node_modules/.vite-window`,
  resolve: { alias: moduleAliases },
  plugins: [react(), windowSettings()],
  // The main process loads the page from this address by default.
  server: { host: '127.0.0.1', port: 5174, strictPort: true, fs: { allow: [root] } },
  // The diagram library loads each type of diagram on demand, which requires ES modules.
  worker: { format: 'es' },
  optimizeDeps: { entries: pageEntries, include: ['mermaid'] },
  build: {
    outDir: `${root}/dist/release/renderer`,
    emptyOutDir: true,
    target: 'chrome120',
    // Embeds no files as data URLs, because the page's content security policy forbids this for fonts.
    assetsInlineLimit: 0,
    // Suppresses the warning about large files, because the page is loaded from this computer's disk.
    chunkSizeWarningLimit: 10_000,
    sourcemap: true,
    rolldownOptions: {
      treeshake: {
        // Lets the bundler remove unused UI components, because they would delay the first paint.
        moduleSideEffects: [{ test: /\/app\/renderer\/kit\/.*\.tsx?$/, sideEffects: false }],
      },
    },
  },
});
