// Builds the application: `node scripts/build.mjs [target …]`. Without a target, builds all of them.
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
import { packProjectTemplates } from './pack-starters.mjs';
import { installRequirements } from './setup.mjs';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
export const outputFolder = join(root, 'dist', 'release');

/** Runs a program in the project's root. Its output appears in the terminal. */
function run(command, args, env) {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, {
      cwd: root,
      stdio: ['ignore', 'inherit', 'inherit'],
      env: { ...process.env, ...env },
    });
    child.on('error', reject);
    child.on('exit', (code) => {
      if (code === 0) resolve();
      else reject(new Error(`${command} ${args.join(' ')} exited with code ${code}`));
    });
  });
}

const tool = (name) => join(root, 'node_modules', '.bin', name);

const readOrNull = (path) => readFile(path).catch(() => null);

/**
 * Writes the files that have changed. Each is written under a temporary name and then renamed, so that other processes
 * never read an incomplete file.
 */
async function writeBundle({ outputFiles }) {
  await Promise.all(
    outputFiles.map(async ({ path, contents, text }) => {
      const existingContents = await readOrNull(path);
      if (existingContents?.equals(contents)) return;
      await mkdir(dirname(path), { recursive: true });
      const temporaryPath = `${path}.${process.pid}`;
      // Makes the file executable if it begins with `#!`.
      await writeFile(temporaryPath, contents, { mode: text.startsWith('#!') ? 0o755 : 0o644 });
      await rename(temporaryPath, path);
    }),
  );
}

/**
 * Returns the first lines of a script that can be started like a program. The second line is a shell command that runs
 * the script with the Node.js of this build, because PATH may not contain Node.js. JavaScript ignores this line.
 */
const createProgramHeader = () => {
  const builder = `'${process.execPath.replaceAll("'", "'\\''")}'`;
  const note = 'export VOSTREL_STARTER_PID=$PPID';
  return `#!/bin/sh\n':' //; ${note}; [ -x ${builder} ] && exec ${builder} "$0" "$@" || exec node "$0" "$@"`;
};

const installed = (name) => join(root, 'node_modules', name);

/** Leaves out zod's messages in other languages. They would make up a third of the code that is loaded at the start. */
const zodInEnglish = {
  name: 'zod-in-english',
  setup({ onLoad }) {
    onLoad({ filter: /zod.v4.locales.index\.js$/ }, () => ({
      contents: `export { default as en } from './en.js';`,
    }));
  },
};

/** Minifies the code, because it is read at each start. Names are kept, so that stack traces remain readable. */
const MINIFY_OPTIONS = { minifyWhitespace: true, minifySyntax: true };

/**
 * Bundles scripts for Node.js. Packages aren't included, except those in `bundled`. With `partsFolder`, modules that
 * are imported dynamically become separate files in that folder, which are loaded only when needed.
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
    // The bundler can split only ES modules into several files, so `asCommonJs` converts the files afterwards.
    format: 'esm',
    splitting: partsFolder !== undefined,
    chunkNames: `${partsFolder}/[name]-[hash]`,
    target: 'node20',
    packages: 'external',
    // Prefers ES modules, because the bundler can leave out their unused parts.
    mainFields: ['module', 'main'],
    plugins: [zodInEnglish],
    banner: { js: head },
    define: constants,
    // `vostrel-sidecar-runtime` is a folder of this repository, not an installed package.
    alias: {
      'vostrel-sidecar-runtime': join(root, 'vostrel-sidecar-runtime'),
      ...Object.fromEntries(bundled.map((name) => [name, installed(name)])),
    },
    sourcemap: partsFolder ? 'inline' : true,
    ...MINIFY_OPTIONS,
    loader: { '.png': 'dataurl' },
    logLevel: 'warning',
  });
  if (!partsFolder) return writeBundle(result);
  const outputFiles = (await Promise.all(result.outputFiles.map(asCommonJs))).flat();
  await writeBundle({ outputFiles });
  await removeOldParts(join(outputFolder, partsFolder), { outputFiles });
}

/** Converts an ES module to CommonJS, which Node.js loads faster. */
async function asCommonJs({ path, text }) {
  const esbuild = await import('esbuild');
  const { code, map } = await esbuild.transform(text, {
    // With the extension .mjs, the bundler imports CommonJS packages in the same way as Node.js does.
    sourcefile: 'part.mjs',
    format: 'cjs',
    platform: 'node',
    target: 'node20',
    // Converts dynamic imports to `require`, because the loader for ES modules is slower.
    supported: { 'dynamic-import': false },
    sourcemap: 'external',
    ...MINIFY_OPTIONS,
  });
  const script = `${code}//# sourceMappingURL=${basename(path)}.map\n`;
  return [
    { path, text: script, contents: Buffer.from(script) },
    { path: `${path}.map`, text: map, contents: Buffer.from(map) },
  ];
}

/** The number of files from earlier builds that are kept for applications that are still running. */
const OLD_PARTS_KEPT = 60;

/**
 * Returns the files that earlier builds have left in the folder, starting with the newest. A running application may
 * still load them.
 */
async function olderParts(folder, currentPaths) {
  const names = await readdir(folder).catch(() => []);
  const oldPaths = names
    .map((name) => join(folder, name))
    .filter((path) => !currentPaths.has(path));
  const files = await Promise.all(
    oldPaths.map(async (path) => ({ path, changedAt: (await stat(path)).mtimeMs })),
  );
  return files.sort((a, b) => b.changedAt - a.changedAt).map(({ path }) => path);
}

async function removeOldParts(folder, { outputFiles }) {
  const oldPaths = await olderParts(folder, new Set(outputFiles.map(({ path }) => path)));
  await Promise.all(oldPaths.slice(OLD_PARTS_KEPT).map((path) => rm(path, { force: true })));
}

async function keepOldAssets(from, to) {
  const newNames = await readdir(to);
  const oldPaths = await olderParts(from, new Set(newNames.map((name) => join(from, name))));
  await Promise.all(
    oldPaths.slice(0, OLD_PARTS_KEPT).map((path) => rename(path, join(to, basename(path)))),
  );
}

/**
 * Returns a script that finds elements in web pages for the agents' browser tools. The package `playwright-core`
 * contains the script's source code as a string.
 */
async function createElementEngineScript() {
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
  // Wraps the generated code so that it can run in a page. The code exports functions that return the actual exports.
  // For example, `module.exports.InjectedScript()` returns the class `InjectedScript`.
  return `if (typeof globalThis.__vostrelEngine?.parseSelector !== 'function') {
  globalThis.__vostrelEngine = (() => {
    const module = {};
    ${generated.source}
    return new (module.exports.InjectedScript())(globalThis, ${JSON.stringify(options)});
  })();
}`;
}

/** Bundles scripts that run in pages, each as a self-contained file. */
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
    ...MINIFY_OPTIONS,
    logLevel: 'warning',
  });
  await writeBundle(result);
}

/** Bundles the script that agents' tools use in pages, including the engine that finds elements. */
export const bundlePageScriptForAgentTools = async (folder) =>
  bundlePage(
    { 'page-tools': 'app/features/browser-workspace/guest/tools/page-tools.ts' },
    { head: await createElementEngineScript(), folder },
  );

/**
 * Bundles a script that is loaded into Node.js servers of the user's projects. An error in the script must never stop a
 * server, so all errors are ignored.
 */
async function bundleScriptForNodeServers(entryPoints, folder) {
  const esbuild = await import('esbuild');
  const result = await esbuild.build({
    absWorkingDir: root,
    write: false,
    entryPoints,
    outdir: folder,
    outExtension: { '.js': '.cjs' },
    bundle: true,
    platform: 'node',
    format: 'cjs',
    target: 'node8',
    banner: { js: 'try {' },
    footer: { js: '} catch (error) {}' },
    ...MINIFY_OPTIONS,
    logLevel: 'warning',
  });
  await writeBundle(result);
}

/** Bundles the script that makes servers refuse requests from other users of this computer. */
export const bundleScriptThatRestrictsServersToCurrentUser = (folder) =>
  bundleScriptForNodeServers({ 'visitor-guard': 'base/node/visitor-guard-script.ts' }, folder);

/** Bundles the script that lets published apps with Express 5 send files from hidden folders. */
export const bundleScriptThatMakesExpressSendFiles = (folder) =>
  bundleScriptForNodeServers(
    { 'send-file': 'local/cloud/deployments/send-file-script.ts' },
    folder,
  );

function onlyExisting(entries) {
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

/** Returns the paths of all files in a folder, or the given path if it is a file. */
async function listFiles(path) {
  if (!(await stat(path)).isDirectory()) return [path];
  const entries = await readdir(path, { withFileTypes: true, recursive: true });
  return entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name));
}

/**
 * Returns a hash of the names, sizes and modification times of the window's source files. If it hasn't changed, the
 * build skips the window.
 */
async function digestOfWindowSources() {
  const files = await Promise.all(WINDOW_SOURCES.map((name) => listFiles(join(root, name))));
  const lines = await Promise.all(
    files.flat().map(async (path) => {
      const { size, mtimeMs } = await stat(path);
      return `${relative(root, path)} ${size} ${mtimeMs}`;
    }),
  );
  return createHash('sha256').update(lines.sort().join('\n')).digest('hex');
}

/** Returns the path of the first program with this name in PATH. Skips the folder `ownFolder`. */
async function findOnPath(name, ownFolder) {
  for (const folder of (process.env.PATH ?? '').split(delimiter).filter(Boolean)) {
    const path = join(folder, name);
    if (folder !== ownFolder && (await isExecutable(path))) return path;
  }
  return null;
}

const findSystemGit = (ownFolder) => findOnPath('git', ownFolder);

const isExecutable = (path) =>
  access(path, constants.X_OK).then(
    () => true,
    () => false,
  );

const targets = {
  async proto() {
    const { generateTypeScriptFromProtobuf } = await import(
      '../vostrel-sidecar-runtime/proto/generate.mjs'
    );
    await generateTypeScriptFromProtobuf();
  },
  async main() {
    await Promise.all([targets.git(), targets.gh()]);
    const git = await findSystemGit(join(outputFolder, 'git', 'bin'));
    const foundation = await packProjectTemplates(git ?? 'git', join(outputFolder, 'starters'));
    await bundleNode(onlyExisting({ 'main/main': 'app/main/main.ts' }), {
      // Includes these packages in the bundle. Loading their many small files separately would take longer than the
      // rest of the start.
      bundled: ['zod', 'ws'],
      partsFolder: 'main/parts',
      // Inserts the project template as a JSON string, which is parsed only when it is needed. An object would be
      // created each time the application starts.
      constants: {
        __VOSTREL_SHADCN_FOUNDATION__: JSON.stringify(JSON.stringify(foundation)),
        'import.meta.dirname': '__dirname',
      },
    });
    await bundleNode(
      onlyExisting({ 'main/program-launcher': 'base/node/program-launcher-process.ts' }),
    );
    // Bundles two credential helpers for git. The second one needs a `#!` line, because git runs it as a program even
    // outside the application, such as in the user's terminal.
    await bundleNode(
      onlyExisting({
        'vostrel-sidecar-runtime/credential-helper':
          'vostrel-sidecar-runtime/repository/credentials/credential-helper.ts',
      }),
    );
    await bundleNode(
      onlyExisting({
        'main/git-credential-vostrel':
          'app/features/project-source/main/custody/git-credential-vostrel.ts',
      }),
      { head: createProgramHeader() },
    );
    await bundlePage(
      onlyExisting({
        'main/bridge': 'app/bridge/bridge.ts',
        'main/browser-guest': 'app/features/browser-workspace/guest/guest-script.ts',
        'main/page/window': 'app/shell/page/window.ts',
        'main/page/guest-element': 'app/shell/page/guest-element.ts',
        'main/page/guest': 'app/shell/page/guest.ts',
      }),
    );
    await bundlePageScriptForAgentTools(join(outputFolder, 'main'));
    await bundleScriptThatRestrictsServersToCurrentUser(join(outputFolder, 'main'));
  },
  /**
   * Creates the application's git program: a script that calls the system's git, and adds an option that older
   * versions lack.
   */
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
    const currentTarget = await readlink(link).catch(() => null);
    if (currentTarget === target) return;
    await mkdir(dirname(link), { recursive: true });
    await rm(link, { force: true });
    await symlink(target, link);
  },
  /**
   * Copies the installed `gh` into the application, and saves its hash. The application gives credentials to `gh`, so
   * it runs `gh` only if the hash matches.
   */
  async gh() {
    const bin = join(outputFolder, 'bin');
    const installed = await findOnPath('gh', bin);
    if (!installed) return;
    const path = join(bin, 'gh');
    const manifest = join(bin, 'github-cli-manifest.json');
    const stateOf = async (file) => {
      const status = await stat(file).catch(() => null);
      return status && `${file} ${status.size} ${status.mtimeMs}`;
    };
    const madeFrom = async () => [await stateOf(await realpath(installed)), await stateOf(path)];
    const lastManifest = JSON.parse(String((await readOrNull(manifest)) ?? '{}'));
    const isUnchanged = String(lastManifest.madeFrom) === String(await madeFrom());
    if (isUnchanged) return;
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
    await bundleScriptThatRestrictsServersToCurrentUser(join(outputFolder, 'local'));
    await bundleScriptThatMakesExpressSendFiles(join(outputFolder, 'local'));
    await bundleNode(
      onlyExisting({
        'local/cloud': 'local/cloud/main.ts',
        'local/diagnostics-collector': 'local/diagnostics-collector/main.ts',
      }),
    );
    // Adds a `#!` line, because the application starts this file directly instead of passing it to Node.js.
    await bundleNode(onlyExisting({ 'local/agent-runtime': 'local/agent-runtime/main.ts' }), {
      head: createProgramHeader(),
    });
  },
  async window(tell) {
    const digest = await digestOfWindowSources();
    const stamp = join(windowFolder, '.made-from');
    if (String(await readOrNull(stamp)) === digest) return;
    tell('Building the window. This can take a minute.');
    // Builds in a temporary folder, so that the last working build isn't lost if this one fails.
    const temporaryFolder = `${windowFolder}.${process.pid}`;
    try {
      const options = ['--outDir', temporaryFolder, '--emptyOutDir', '--logLevel', 'warn'];
      // Sets `NODE_ENV` to "production" even in tests. Otherwise, the window would contain slow development versions of
      // its libraries.
      await run(tool('vite'), ['build', '--config', 'app/renderer/vite.config.ts', ...options], {
        NODE_ENV: 'production',
      });
      await writeFile(join(temporaryFolder, '.made-from'), digest);
      await keepOldAssets(join(windowFolder, 'assets'), join(temporaryFolder, 'assets'));
      await rm(windowFolder, { recursive: true, force: true });
      await rename(temporaryFolder, windowFolder);
    } finally {
      await rm(temporaryFolder, { recursive: true, force: true });
    }
  },
};

/** Builds the given targets. Calls `tell` with a message before a step that takes long. */
export async function build(names = Object.keys(targets), tell = () => {}) {
  for (const name of names) {
    const target = targets[name];
    if (!target) {
      throw new Error(`No build target "${name}". Targets: ${Object.keys(targets).join(', ')}.`);
    }
    await target(tell);
  }
}

/** Ends the bundler's process, which would otherwise keep 150 MB of memory. A later build starts it again. */
export const stopBundler = async () => (await import('esbuild')).stop();

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  installRequirements();
  const names = process.argv.slice(2);
  await build(names.length > 0 ? names : undefined).catch((error) => {
    console.error(error.message);
    process.exit(1);
  });
}
