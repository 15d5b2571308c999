import { expect, it } from 'vitest';
import { findAppToPublish, findWhatMakesProjectPublishable } from './find-app';
import { createProjectFiles, createProjectWithManifest } from './project-files-fixture';

const start = (script: string) => ({ scripts: { start: script } });
const using = (name: string) => ({ devDependencies: { [name]: '1' } });
const SHOWN = 'vite preview --host $HOST --port $PORT';

it.each([
  [start('ng serve'), [], ['dist/shop/browser/index.html'], { pages: 'dist/shop/browser' }],
  [start('ng serve'), ['index.html'], ['dist/shop/index.html'], { pages: 'dist/shop' }],
  [start('ionic serve'), [], ['www/index.html'], { pages: 'www' }],
  [{}, [], ['docs/.vuepress/dist/index.html'], { pages: 'docs/.vuepress/dist' }],
  [start('react-router-serve x'), [], ['build/client/index.html'], { pages: 'build/client' }],
  [start('docusaurus start'), [], ['build/index.html'], { pages: 'build' }],
  [start('nuxt preview'), [], ['.output/server/index.mjs'], '.output/server/index.mjs'],
  [using('@sveltejs/adapter-node'), [], ['build/index.js'], 'build/index.js'],
  [
    using('@astrojs/node'),
    [],
    ['dist/server/entry.mjs', 'dist/index.html'],
    'dist/server/entry.mjs',
  ],
  [
    { ...start('ng serve'), ...using('@angular/ssr') },
    [],
    ['dist/shop/server/server.mjs', 'dist/shop/browser/index.html'],
    'dist/shop/server/server.mjs',
  ],
  [using('@tanstack/react-start'), [], ['dist/server/server.js'], { script: SHOWN }],
  [
    using('expo'),
    [],
    ['dist/server/_expo/routes.json', 'dist/server/index.html'],
    { script: 'expo serve --port $PORT' },
  ],
  [start('next dev'), [], ['.next/BUILD_ID', 'out/index.html'], { pages: 'out' }],
  [{}, [], ['build/index.js'], null],
  [{}, ['dist/index.html'], ['_site/index.html'], { pages: '_site' }],
  [{}, ['dist/index.html', 'index.html'], [], { pages: 'dist' }],
  [{}, ['index.html'], ['public/index.html'], { pages: 'public' }],
  [{}, ['public/index.html'], [], null],
  [{}, [], ['site/guide/index.html', 'site/index.html'], { pages: 'site' }],
  [{}, [], ['docs/.vitepress/dist/index.html'], { pages: 'docs/.vitepress/dist' }],
  [{}, ['index.html'], ['coverage/index.html'], { pages: '' }],
  [{}, ['server/main.js'], ['client/dist/index.html'], null],
  [using('@11ty/eleventy'), ['index.html'], [], null],
])(
  'for package.json %j, committed files %j and built files %j, the app to publish is %j',
  async (manifest, committed, written, app) => {
    const found = await findAppToPublish(
      createProjectWithManifest(manifest, ...committed, ...written),
      createProjectWithManifest(manifest, ...written),
    );
    expect(found).toEqual(typeof app === 'string' ? { script: `node ${app}` } : app);
  },
);

it("findAppToPublish finds the build output by searching for a page with the same title as the project's index.html", async () => {
  const page = (title: string) => `<title>${title}</title>`;
  const source = { 'index.html': page('Shop') };
  const built = { 'handbook/index.html': page('Handbook'), 'web/docs/index.html': page('Shop') };
  const found = (written: Record<string, string>) =>
    findAppToPublish(createProjectFiles({ ...source, ...written }), createProjectFiles(written));
  expect(await found(built)).toEqual({ pages: 'web/docs' });
  for (const docs of ['docs', 'dist/docs']) {
    const written = { 'style.css': '', [`${docs}/index.html`]: page('Docs') };
    expect(await found(written)).toEqual({ pages: '' });
  }
});

it.each([
  ['node server.js', ['dist/index.html']],
  ['vite preview --port $PORT', ['dist/index.html']],
  ['vite preview', []],
  ['react-router-serve x', ['build/client/index.html', 'build/server/index.js']],
  ['astro preview', ['dist/client/index.html', 'dist/server/entry.mjs']],
  ['MODE=live next start -H "$HOST"', ['.next/BUILD_ID']],
])(
  'findAppToPublish chooses the start script "%s" if the build has created %j',
  async (script, written) => {
    const files = createProjectWithManifest(start(script), 'dist/index.html');
    expect(
      await findAppToPublish(files, createProjectWithManifest(start(script), ...written)),
    ).toEqual({
      script,
    });
  },
);

it.each([
  ['next dev', 'next start -H "$HOST"'],
  ['next dev --turbopack -p "$PORT" web', 'next start -H "$HOST" web'],
  ['npm run dev -- --port 80', 'next start -H "$HOST"'],
  ['node api.js & next dev -p $PORT', 'node api.js & next start -H "$HOST"'],
  [
    'concurrently "npm run dev" "npm run api"',
    'concurrently "next start -H "$HOST"" "npm run api"',
  ],
])('the start script "%s" is replaced with the production server: %s', async (script, command) => {
  const scripts = { start: script, dev: 'next dev -H 0.0.0.0', api: 'node api.js' };
  const files = createProjectWithManifest({ scripts }, 'made/BUILD_ID');
  expect(await findAppToPublish(files, files)).toEqual({ script: command });
});

it('findWhatMakesProjectPublishable returns null (not publishable) for new SvelteKit and Hydrogen projects, which have no production server yet', async () => {
  const scripts = { build: 'vite build' };
  const auto = { '@sveltejs/adapter-auto': '1' };
  const made = (devDependencies: object) =>
    findWhatMakesProjectPublishable(createProjectWithManifest({ scripts, devDependencies }));
  expect(await made(auto)).toBe(null);
  expect(await made({ '@shopify/mini-oxygen': '4' })).toBe(null);
  expect(await made({ ...auto, '@sveltejs/adapter-static': '1' })).toBe('build');
});

it('findWhatMakesProjectPublishable returns null (not publishable) for new Qwik projects, which have no production server yet', async () => {
  const starter = { ...start('vite --open --mode ssr'), ...using('@builder.io/qwik-city') };
  expect(await findWhatMakesProjectPublishable(createProjectWithManifest(starter))).toBe(null);
  expect(
    await findWhatMakesProjectPublishable(
      createProjectWithManifest(starter, 'adapters/static/vite.config.ts'),
    ),
  ).toBe('files');
  expect(
    await findWhatMakesProjectPublishable(
      createProjectWithManifest({ ...starter, ...start('node server.js') }),
    ),
  ).toBe('files');
});
