/*
 * Checks which scripts count as preview-only, from direct tool calls to scripts that call other
 * entries of the shared `scripts` table.
 */
import { expect, it } from 'vitest';
import { isDevOrPreviewServerScript } from './preview-scripts';

const scripts = {
  dev: 'vite --host',
  preview: 'vite preview --port 4173',
  serve: 'node server.js',
  build: 'node build.js',
  here: 'vite preview --port $PORT',
  loop: 'npm run loop',
};

// "npm run serve" is false although "serve" is a listed program, because the project's own script
// runs "node server.js". "npm run loop" ends when "loop" is no longer in the list.
it.each([
  ['ng serve', true],
  ['NODE_ENV=production npx --yes @11ty/eleventy --serve', true],
  ['npm run dev', true],
  ['yarn preview', true],
  ['npm run build && node_modules/.bin/serve -s build -l 3000', true],
  ['vite preview --port $PORT', false],
  ['npm run here', false],
  ['npm run serve', false],
  ['npm run loop', false],
  ['vite & node api.js', false],
  ['prisma migrate deploy && next start', false],
  ['node build', false],
  ['pnpm --filter web dev', false],
])(
  'isDevOrPreviewServerScript recognizes “%s” as a script that starts only a development or preview server: %s',
  (script, isShown) => {
    expect(isDevOrPreviewServerScript(script, scripts)).toBe(isShown);
  },
);
