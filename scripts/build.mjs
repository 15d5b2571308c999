// Builds what the application runs: `node scripts/build.mjs [target …]`, all targets without a name.
import { execFile, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { constants, existsSync } from 'node:fs';
import {
  access,
  mkdir,
  readdir,
  readFile,
  readlink,
  realpath,
  rename,
  rm,
  stat,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { basename, delimiter, dirname, join, relative } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { packStarters } from './pack-starters.mjs';
import { setUp } from './setup.mjs';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
export const outputFolder = join(root, 'dist', 'release');

function run(command, args, env) {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, {
      cwd: root,
      stdio: ['ignore', 'inherit', 'inherit'],
      env: { ...process.env, ...env },
    });
    child.on('error', reject);
    child.on('exit', (code) =>
      code === 0
        ? resolve()
        : reject(new Error(`${command} ${args.join(' ')} ended with code ${code}`)),
    );
  });
}

const tool = (name) => join(root, 'node_modules', '.bin', name);

const readOrNull = (path) => readFile(path).catch(() => null);

/**
 * Writes what changed, each file whole or not at all: another start may be reading them, and two may
 * build at once.
 */
async function writeBundle({ outputFiles }) {
  await Promise.all(
    outputFiles.map(async ({ path, contents, text }) => {
      if ((await readOrNull(path))?.equals(contents)) return;
      await mkdir(dirname(path), { recursive: true });
      const aside = `${path}.${process.pid}`;
      // Programs begin with the line that says who runs them.
      await writeFile(aside, contents, { mode: text.startsWith('#!') ? 0o755 : 0o644 });
      await rename(aside, path);
    }),
  );
}

/**
 * Makes a script a program that starts without Node.js on the PATH, as it is where a desktop's launcher
 * starts the application: the shell hands it to the Node.js that built it, or else to the PATH's.
 * To JavaScript the second line is a text and a comment.
 */
const programHead = () => {
  const builder = `'${process.execPath.replaceAll("'", "'\\''")}'`;
  const note = 'export VOSTREL_STARTER_PID=$PPID';
  return `#!/bin/sh\n':' //; ${note}; [ -x ${builder} ] && exec ${builder} "$0" "$@" || exec node "$0" "$@"`;
};

const installed = (name) => join(root, 'node_modules', name);

/** The library's messages in fifty languages would be a third of all that the start has to read. */
const zodInEnglish = {
  name: 'zod-in-english',
  setup({ onLoad }) {
    onLoad({ filter: /zod.v4.locales.index\.js$/ }, () => ({
      contents: `export { default as en } from './en.js';`,
    }));
  },
};

/** Less to read at every start; names stay, so that errors tell where they come from. */
const SMALL = { minifyWhitespace: true, minifySyntax: true };

/**
 * Scripts that run in Node.js; packages stay outside the bundle, but for those named. With a folder
 * for parts, what a script imports later is read later.
 */
async function bundleNode(entries, { head = '', bundled = [], partsFolder, constants } = {}) {
  const esbuild = await import('esbuild');
  const result = await esbuild.build({
    absWorkingDir: root,
    write: false,
    entryPoints: entries,
    outdir: outputFolder,
    ...(partsFolder && { outExtension: { '.js': '.cjs' } }),
    bundle: true,
    platform: 'node',
    format: 'esm',
    splitting: partsFolder !== undefined,
    chunkNames: `${partsFolder}/[name]-[hash]`,
    target: 'node20',
    packages: 'external',
    // Modules before scripts: of modules only what is used comes into the bundle.
    mainFields: ['module', 'main'],
    plugins: [zodInEnglish],
    banner: { js: head },
    define: constants,
    // The workspace package is our own source, not an installed one.
    alias: {
      'vostrel-sidecar-runtime': join(root, 'vostrel-sidecar-runtime'),
      ...Object.fromEntries(bundled.map((name) => [name, installed(name)])),
    },
    sourcemap: partsFolder ? 'inline' : true,
    ...SMALL,
    loader: { '.png': 'dataurl' },
    logLevel: 'warning',
  });
  if (!partsFolder) return writeBundle(result);
  const outputFiles = (await Promise.all(result.outputFiles.map(asCommonJs))).flat();
  await writeBundle({ outputFiles });
  await removeOldParts(join(outputFolder, partsFolder), { outputFiles });
}

/** Only ES modules can be split into parts, but Node.js reads CommonJS sooner. */
async function asCommonJs({ path, text }) {
  const esbuild = await import('esbuild');
  const { code, map } = await esbuild.transform(text, {
    // By this ending, packages are taken as Node.js itself does for ES modules.
    sourcefile: 'part.mjs',
    format: 'cjs',
    platform: 'node',
    target: 'node20',
    // Else what is read later would come through the loader of ES modules after all.
    supported: { 'dynamic-import': false },
    sourcemap: 'external',
    ...SMALL,
  });
  const script = `${code}//# sourceMappingURL=${basename(path)}.map\n`;
  return [
    { path, text: script, contents: Buffer.from(script) },
    { path: `${path}.map`, text: map, contents: Buffer.from(map) },
  ];
}

/** Enough for the builds of a busy day. */
const OLD_PARTS_KEPT = 60;

/**
 * Parts have the names of their content, so those of earlier builds gather. The newest stay: an
 * application that runs since before the build may read some of its own only now.
 */
async function olderParts(folder, current) {
  const names = await readdir(folder).catch(() => []);
  const old = names.map((name) => join(folder, name)).filter((path) => !current.has(path));
  const times = await Promise.all(old.map(async (path) => (await stat(path)).mtimeMs));
  return old
    .map((path, place) => ({ path, time: times[place] }))
    .sort((one, other) => other.time - one.time)
    .map(({ path }) => path);
}

async function removeOldParts(folder, { outputFiles }) {
  const old = await olderParts(folder, new Set(outputFiles.map(({ path }) => path)));
  await Promise.all(old.slice(OLD_PARTS_KEPT).map((path) => rm(path, { force: true })));
}

/** The same for the window's page, whose folder is replaced as a whole. */
async function keepOldAssets(from, to) {
  const current = new Set((await readdir(to)).map((name) => join(from, name)));
  const old = await olderParts(from, current);
  await Promise.all(
    old.slice(0, OLD_PARTS_KEPT).map((path) => rename(path, join(to, basename(path)))),
  );
}

/** Finds elements in pages for the tools of agents; the package has it only as a text of its own. */
async function automationEngine() {
  const file = join(installed('playwright-core'), 'lib/generated/injectedScriptSource.js');
  const { default: generated } = await import(pathToFileURL(file).href);
  const options = {
    isUnderTest: false,
    sdkLanguage: 'javascript',
    testIdAttributeName: 'data-testid',
    stableRafCount: 1,
    browserName: 'chromium',
    isUtilityWorld: true,
    customEngines: [],
  };
  return `if (typeof globalThis.__vostrelEngine?.parseSelector !== 'function') {
  globalThis.__vostrelEngine = (() => {
    const module = {};
    ${generated.source}
    return new (module.exports.InjectedScript())(globalThis, ${JSON.stringify(options)});
  })();
}`;
}

/** Scripts that the shell puts into pages: one self-contained file each. */
async function bundlePage(entries, { head = '', folder = outputFolder } = {}) {
  const esbuild = await import('esbuild');
  const result = await esbuild.build({
    absWorkingDir: root,
    write: false,
    entryPoints: entries,
    outdir: folder,
    bundle: true,
    platform: 'browser',
    format: 'iife',
    target: 'chrome120',
    banner: { js: head },
    ...SMALL,
    logLevel: 'warning',
  });
  await writeBundle(result);
}

/** What agents' tools do in pages, with the engine that it builds upon. */
export const bundlePageTools = async (folder) =>
  bundlePage(
    { 'page-tools': 'app/features/browser-workspace/guest/tools/page-tools.ts' },
    { head: await automationEngine(), folder },
  );

/**
 * Refuses other users of this computer in the servers of projects. No failure gets out of it, as in a
 * Node.js that lacks what it needs.
 */
export async function bundleVisitorGuard(folder) {
  const esbuild = await import('esbuild');
  const result = await esbuild.build({
    absWorkingDir: root,
    write: false,
    entryPoints: { 'visitor-guard': 'base/node/visitor-guard-script.ts' },
    outdir: folder,
    outExtension: { '.js': '.cjs' },
    bundle: true,
    platform: 'node',
    format: 'cjs',
    target: 'node8',
    banner: { js: 'try {' },
    footer: { js: '} catch (error) {}' },
    ...SMALL,
    logLevel: 'warning',
  });
  await writeBundle(result);
}

function present(entries) {
  return Object.fromEntries(
    Object.entries(entries).filter(([, file]) => existsSync(join(root, file))),
  );
}

const windowFolder = join(outputFolder, 'renderer');
const WINDOW_SOURCES = [
  'app/renderer',
  'app/bridge',
  'app/features',
  'app/shared',
  'app/shell/page',
  'base/common',
  'build',
  'package-lock.json',
  'scripts/build.mjs',
];

/** Names, sizes and times of all files: the window's build takes seconds, looking takes none. */
async function digestOfWindowSources() {
  const files = await Promise.all(
    WINDOW_SOURCES.map((name) => join(root, name)).map(async (path) => {
      if (!(await stat(path)).isDirectory()) return [path];
      const entries = await readdir(path, { withFileTypes: true, recursive: true });
      return entries
        .filter((entry) => entry.isFile())
        .map(({ parentPath, name }) => join(parentPath, name));
    }),
  );
  const lines = await Promise.all(
    files.flat().map(async (path) => {
      const { size, mtimeMs } = await stat(path);
      return `${relative(root, path)} ${size} ${mtimeMs}`;
    }),
  );
  return createHash('sha256').update(lines.sort().join('\n')).digest('hex');
}

/** The first on the PATH that is not our own. */
async function findOnPath(name, own) {
  for (const folder of (process.env.PATH ?? '').split(delimiter).filter(Boolean)) {
    const path = join(folder, name);
    if (folder !== own && (await isExecutable(path))) return path;
  }
  return null;
}

const findSystemGit = (own) => findOnPath('git', own);

const isExecutable = (path) =>
  access(path, constants.X_OK).then(
    () => true,
    () => false,
  );

const targets = {
  async proto() {
    const { generate } = await import('../vostrel-sidecar-runtime/proto/generate.mjs');
    await generate();
  },
  async main() {
    await Promise.all([targets.git(), targets.gh()]);
    const git = await findSystemGit(join(outputFolder, 'git', 'bin'));
    const foundation = await packStarters(git ?? 'git', join(outputFolder, 'starters'));
    await bundleNode(present({ 'main/main': 'app/main/main.ts' }), {
      // Reading their many small files would take longer than all the rest of the start.
      bundled: ['zod', 'ws'],
      partsFolder: 'main/parts',
      // A text stays in the one part that asks for it; an object would be read at every start.
      constants: {
        __VOSTREL_SHADCN_FOUNDATION__: JSON.stringify(JSON.stringify(foundation)),
        'import.meta.dirname': '__dirname',
      },
    });
    await bundleNode(present({ 'main/program-launcher': 'base/node/program-launcher-process.ts' }));
    // Git starts them, the second one also in the user's own terminal.
    await bundleNode(
      present({
        'vostrel-sidecar-runtime/credential-helper':
          'vostrel-sidecar-runtime/repository/credentials/credential-helper.ts',
      }),
    );
    await bundleNode(
      present({
        'main/git-credential-vostrel':
          'app/features/project-source/main/custody/git-credential-vostrel.ts',
      }),
      { head: programHead() },
    );
    await bundlePage(
      present({
        'main/bridge': 'app/bridge/bridge.ts',
        'main/browser-guest': 'app/features/browser-workspace/guest/guest-script.ts',
        'main/page/window': 'app/shell/page/window.ts',
        'main/page/guest-element': 'app/shell/page/guest-element.ts',
        'main/page/guest': 'app/shell/page/guest.ts',
      }),
    );
    await bundlePageTools(join(outputFolder, 'main'));
    await bundleVisitorGuard(join(outputFolder, 'main'));
  },
  /** The git that comes with the application: the system's, and what older ones lack. */
  async git() {
    if (process.platform === 'win32') return;
    const bin = join(outputFolder, 'git', 'bin');
    const git = await findSystemGit(bin);
    if (!git) return;
    const script = await readFile(join(root, 'scripts', 'git.sh'), 'utf8');
    const text = script.replace('@git@', `'${git.replaceAll("'", "'\\''")}'`);
    await writeBundle({
      outputFiles: [{ path: join(bin, 'git'), contents: Buffer.from(text), text }],
    });
    const { stdout } = await promisify(execFile)(git, ['--exec-path']);
    const link = join(outputFolder, 'git', 'libexec', 'git-core');
    const target = stdout.trim();
    if ((await readlink(link).catch(() => null)) === target) return;
    await mkdir(dirname(link), { recursive: true });
    await rm(link, { force: true });
    await symlink(target, link);
  },
  /**
   * The `gh` that comes with the application: a copy of the installed one. It alone is given credentials,
   * so its digest is written down, and any other is refused.
   */
  async gh() {
    const bin = join(outputFolder, 'bin');
    const installed = await findOnPath('gh', bin);
    if (!installed) return;
    const path = join(bin, 'gh');
    const manifest = join(bin, 'github-cli-manifest.json');
    const stateOf = async (file) => {
      const found = await stat(file).catch(() => null);
      return found && `${file} ${found.size} ${found.mtimeMs}`;
    };
    const madeFrom = async () => [await stateOf(await realpath(installed)), await stateOf(path)];
    const known = JSON.parse(String((await readOrNull(manifest)) ?? '{}'));
    if (String(known.madeFrom) === String(await madeFrom())) return;
    const contents = await readFile(installed);
    const { stdout } = await promisify(execFile)(installed, ['--version']);
    const digest = createHash('sha256').update(contents).digest('hex');
    await writeBundle({ outputFiles: [{ path, contents, text: '#!' }] });
    const facts = {
      version: /\d+\.\d+\.\d+/.exec(stdout)?.[0],
      targets: { [`${process.platform}-${process.arch}`]: { binary_sha256: digest } },
      madeFrom: await madeFrom(),
    };
    const text = `${JSON.stringify(facts, null, 2)}\n`;
    await writeBundle({ outputFiles: [{ path: manifest, contents: Buffer.from(text), text }] });
  },
  async local() {
    await bundleVisitorGuard(join(outputFolder, 'local'));
    await bundleNode(
      present({
        'local/cloud': 'local/cloud/main.ts',
        'local/diagnostics-collector': 'local/diagnostics-collector/main.ts',
      }),
    );
    // The application starts it by its path alone.
    await bundleNode(present({ 'local/agent-runtime': 'local/agent-runtime/main.ts' }), {
      head: programHead(),
    });
  },
  async window(tell) {
    const digest = await digestOfWindowSources();
    const stamp = join(windowFolder, '.made-from');
    if (String(await readOrNull(stamp)) === digest) return;
    tell('Building the window. This can take a minute.');
    // Made aside: a build that fails or runs beside another leaves the last good one in place.
    const aside = `${windowFolder}.${process.pid}`;
    try {
      const options = ['--outDir', aside, '--emptyOutDir', '--logLevel', 'warn'];
      // Tests set another, and with it the window gets its libraries' slow development builds.
      await run(tool('vite'), ['build', '--config', 'app/renderer/vite.config.ts', ...options], {
        NODE_ENV: 'production',
      });
      await writeFile(join(aside, '.made-from'), digest);
      await keepOldAssets(join(windowFolder, 'assets'), join(aside, 'assets'));
      await rm(windowFolder, { recursive: true, force: true });
      await rename(aside, windowFolder);
    } finally {
      await rm(aside, { recursive: true, force: true });
    }
  },
};

/** `tell` hears of what takes long. */
export async function build(names = Object.keys(targets), tell = () => {}) {
  for (const name of names) {
    const target = targets[name];
    if (!target) {
      throw new Error(`No build target "${name}". Targets: ${Object.keys(targets).join(', ')}.`);
    }
    await target(tell);
  }
}

/** After the last build: the bundler's process would stay, with 150 MB. A later build starts another. */
export const endBundler = async () => (await import('esbuild')).stop();

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  setUp();
  const names = process.argv.slice(2);
  await build(names.length > 0 ? names : undefined).catch((error) => {
    console.error(error.message);
    process.exit(1);
  });
}
