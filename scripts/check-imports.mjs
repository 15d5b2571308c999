// Checks the imports between folders, as a part of `npm run lint`. Besides itself, a folder may import only from the
// folders that are listed for it below.
import { readdir, readFile } from 'node:fs/promises';
import { isBuiltin } from 'node:module';
import { dirname, join, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';

const WINDOW = ['base/common', 'app/shared', 'app/features/*/contract'];
const MAIN = ['base', 'app/shared', 'app/features/*/contract', 'app/shell/index.ts'];
const SCREEN = [
  ...WINDOW,
  'app/renderer/kit',
  'app/renderer/identity',
  'app/renderer/services',
  'app/renderer/screen-interfaces.ts',
  'build',
];
const WITH_PROMPT = ['app/renderer/attachments', 'app/renderer/quotes'];

/**
 * The folders from which each folder may import, besides itself. If several entries match a file, only the most
 * specific one applies. `*` stands for any folder name.
 */
const MAY_IMPORT = {
  'base/common': [],
  'base/node': ['base/common'],

  'vostrel-sidecar-runtime': ['base'],
  'local/runtime-link.ts': [],
  'local/heartbeat.ts': [],
  'local/cloud': ['base', 'local/heartbeat.ts', 'local/runtime-link.ts', 'vostrel-sidecar-runtime'],
  'local/agent-runtime': [
    'base',
    'local/heartbeat.ts',
    'local/runtime-link.ts',
    'vostrel-sidecar-runtime',
  ],

  'local/diagnostics-collector': ['base'],

  'app/shared': ['base/common'],
  'app/shell': ['base', 'app/shared'],
  'app/bridge': [...WINDOW, 'app/features/*/bridge', 'app/shell/page'],
  'app/features/*/contract': ['base/common', 'app/shared', 'app/features/*/contract'],
  'app/features/*/bridge': [...WINDOW, 'app/bridge'],
  'app/features/*/guest': [...WINDOW, 'app/shell/page'],
  'app/features/*/main': [...MAIN, 'vostrel-sidecar-runtime'],
  // The feature "runtime-handoff" may import from these features, because moving a chat to the cloud also moves its
  // code and its preview.
  'app/features/runtime-handoff/main': [
    ...MAIN,
    'app/features/browser-workspace/main',
    'app/features/project-source/main',
  ],
  'app/main': [...MAIN, 'app/features/*/main', 'vostrel-sidecar-runtime'],
  'app/main/main.ts': ['base', 'app/main', 'app/shell/start-desktop-shell.ts'],
  'app/main/loaded-during-browser-start.ts': [
    'app/main',
    'app/shell/chromium/create-chromium-shell.ts',
  ],

  'app/renderer/bridge.d.ts': ['app/bridge'],
  'app/renderer/kit': ['base/common', 'app/shared', 'app/renderer/styles', 'build'],
  'app/renderer/kit/page': [
    'app/renderer/kit',
    'app/renderer/identity',
    'app/renderer/styles',
    'build',
  ],
  'app/renderer/services': [...WINDOW, 'vostrel-sidecar-runtime/proto/generated'],
  'app/renderer/screen-interfaces.ts': ['app/renderer/services'],
  'app/renderer/*': SCREEN,
  'app/renderer/conversation': [...SCREEN, 'app/renderer/account', 'app/renderer/handoff'],
  'app/renderer/attachments': [...SCREEN, 'app/renderer/conversation'],
  'app/renderer/quotes': [
    ...SCREEN,
    'app/renderer/attachments',
    'app/renderer/conversation',
    'app/renderer/dictation',
  ],
  'app/renderer/composer': [
    ...SCREEN,
    ...WITH_PROMPT,
    'app/renderer/account',
    'app/renderer/conversation',
    'app/renderer/dictation',
  ],
  'app/renderer/composer/page': [
    ...SCREEN,
    ...WITH_PROMPT,
    'app/renderer/composer',
    'app/renderer/conversation',
    'app/renderer/styles',
  ],
  'app/renderer/transcript': [
    ...SCREEN,
    ...WITH_PROMPT,
    'app/renderer/account',
    'app/renderer/conversation',
    'app/renderer/pull-requests',
  ],
  // The screen of a chat, which combines the conversation, the transcript and the composer. The folders of these three
  // parts must not import from this folder.
  'app/renderer/chat': [
    ...SCREEN,
    ...WITH_PROMPT,
    'app/renderer/account',
    'app/renderer/changes',
    'app/renderer/composer',
    'app/renderer/conversation',
    'app/renderer/transcript',
  ],
  'app/renderer/settings': [
    ...SCREEN,
    'app/renderer/account',
    'app/renderer/composer',
    'app/renderer/conversation',
  ],
  // The side panel.
  'app/renderer/rail': [
    ...SCREEN,
    'app/renderer/changes',
    'app/renderer/conversation',
    'app/renderer/transcript',
  ],
  'app/renderer/changes': [
    ...SCREEN,
    'app/renderer/account',
    'app/renderer/conversation',
    'app/renderer/handoff',
    'app/renderer/pull-requests',
    'app/renderer/transcript',
  ],
  'app/renderer/changes/page': [...SCREEN, 'app/renderer/changes', 'app/renderer/styles'],
  'app/renderer/projects': [...SCREEN, 'app/renderer/account'],
  'app/renderer/sidebar': [
    ...SCREEN,
    'app/renderer/account',
    'app/renderer/conversation',
    'app/renderer/handoff',
    'app/renderer/projects',
  ],
  'app/renderer/transcript/page': [
    ...SCREEN,
    ...WITH_PROMPT,
    'app/renderer/conversation',
    'app/renderer/styles',
    'app/renderer/transcript',
  ],
  'app/renderer/transcript/scrolling/page': [
    ...SCREEN,
    'app/renderer/conversation',
    'app/renderer/styles',
    'app/renderer/transcript',
  ],
  // The window's layout may import all screens.
  'app/renderer/frame': [...WINDOW, 'app/renderer'],
};

/**
 * The layers of each folder, lowest first. A file may import only from its own and lower layers. Unlisted subfolders
 * form the lowest layer, and files directly in the folder form the highest one.
 */
const LAYERS = {
  'app/main': ['services'],
  'app/features/project-source/main': [
    'files',
    'roots',
    'starters',
    'publishing',
    'workspace',
    'custody',
    'checkouts',
    'merged-work',
    'github-sync',
    'host-actions',
    'deployments',
    'pull-requests',
  ],
};

/** Exceptions from the rule that a file must not import files from a higher layer, by file. */
const LAYER_EXCEPTIONS = {
  'app/features/project-source/main/starters/starter-baseline.ts': ['publishing/commit.ts'],
  'app/features/project-source/main/publishing/replaced-commit.ts': [
    'workspace/own-work/chat-records.ts',
  ],
  'app/features/project-source/main/workspace/worktrees/checkout.ts': [
    'host-actions/host-operation.ts',
  ],
  'app/features/project-source/main/workspace/worktrees/create-worktree.ts': [
    'merged-work/apply-pending-updates.ts',
  ],
  'app/features/project-source/main/checkouts/checkout-channels.ts': [
    'github-sync/ensure-project-repository.ts',
    'github-sync/github-sync.ts',
  ],
  'app/features/project-source/main/checkouts/checkout-services.ts': ['github-sync/github-sync.ts'],
};

const REACT = [
  '@tanstack/react-query',
  '@tanstack/react-virtual',
  'lucide-react',
  'react',
  'react-dom',
];

/**
 * The packages that each folder may use. Paths work as in `MAY_IMPORT`. "node" stands for all built-in modules of
 * Node.js.
 */
const MAY_USE = {
  'base/node': ['node', 'devtools-protocol'],
  'vostrel-sidecar-runtime': ['node', '@bufbuild/protobuf', '@grpc/grpc-js'],
  'local/heartbeat.ts': ['ws'],
  'local/cloud': [
    'node',
    '@ai-sdk',
    '@hono/node-server',
    '@openrouter/ai-sdk-provider',
    'centrifuge',
    'hono',
    'jose',
    'libsql',
    'nats',
    'nats-jwt',
    'selfsigned',
    'semver',
    'ws',
    'zod',
  ],
  'local/agent-runtime': [
    'node',
    '@ai-sdk',
    '@grpc/grpc-js',
    '@openrouter/ai-sdk-provider',
    'ai',
    'diff',
    'picomatch',
    'sharp',
    'ws',
    'zod',
  ],

  'local/diagnostics-collector': ['node', '@opentelemetry/otlp-transformer'],

  'app/shell': [
    'node',
    '@homebridge/dbus-native',
    '@napi-rs/keyring',
    'decode-ico',
    'devtools-protocol',
    'libsql',
    'semver',
    'sharp',
    'ws',
  ],
  'app/shell/page': [],
  'app/features/*/main': ['node'],
  'app/main': ['node', 'nats', 'semver', 'zod'],

  'app/renderer': REACT,
  'app/renderer/kit': [...REACT, 'radix-ui', 'refractor', 'simple-icons', 'sonner'],
  'app/renderer/services': [...REACT, 'centrifuge', 'posthog-js'],
  'app/renderer/composer/editor': [...REACT, '@tiptap', 'marked-cjk-friendly'],
  'app/renderer/quotes/selection-bubble.tsx': [...REACT, 'radix-ui'],
  'app/renderer/transcript': [
    ...REACT,
    'hast',
    'mdast',
    'mdast-util-find-and-replace',
    'mermaid',
    'react-markdown',
    'remark-cjk-friendly',
    'remark-cjk-friendly-gfm-strikethrough',
    'remark-gfm',
    'remark-parse',
    'unified',
    'unist-util-visit',
  ],
};

const DOORS = 'app/renderer/services/platform/main-process.ts';
const RIGHT_WAYS = {
  node: `The window can’t use Node.js. Do this in the main process, and call it through ${DOORS}.`,
  'playwright-core': 'It is only for tests. The application uses app/shell for its windows.',
};

const root = process.argv[2] ?? dirname(dirname(fileURLToPath(import.meta.url)));
const FROM = /^(?:import|export|\})[^'"\n]*\bfrom ['"](?<from>[^'"]+)['"]/;
const IMPORT = /^import ['"](?<imported>[^'"]+)['"]/;
const CALL = /\b(?:import|require)\('(?<required>[^']+)'/;
const ADDRESSES = new RegExp([FROM, IMPORT, CALL].map(({ source }) => source).join('|'), 'gm');
const ENDINGS = ['', '.ts', '.tsx', '.d.ts', '/index.ts'];
/** Matches tests and their helpers. They may import everything, but other files must not import them. */
const TEST_FILES = /\.test\.tsx?$|-fixture\.tsx?$|(?:^|\/)test-[^/]+\.tsx?$/;
const BUILD_FILES = /\.config\.ts$/;

const isIn = (path, folder) => {
  const parts = path.split('/');
  return folder.split('/').every((name, index) => name === '*' || name === parts[index]);
};
const isInAny = (path, folders) => folders.some((folder) => isIn(path, folder));
const lengthOf = (folder) => folder.replaceAll('*', '').length;
const findEntry = (path, table) =>
  Object.keys(table)
    .filter((folder) => isIn(path, folder))
    .sort((a, b) => lengthOf(a) - lengthOf(b))
    .at(-1);

const matchingFolderOf = (path, folder) =>
  path.split('/').slice(0, folder.split('/').length).join('/');

async function sourceFiles() {
  const folders = ['base', 'app', 'local', 'vostrel-sidecar-runtime'];
  const filesByFolder = await Promise.all(
    folders.map(async (folder) => {
      const entries = await readdir(join(root, folder), { withFileTypes: true, recursive: true });
      return entries
        .filter((entry) => entry.isFile() && /\.tsx?$/.test(entry.name))
        .map((entry) => relative(root, join(entry.parentPath, entry.name)).replaceAll(sep, '/'));
    }),
  );
  return filesByFolder.flat().filter((file) => !file.includes('node_modules/'));
}

const files = new Set(await sourceFiles());

/** Returns the path of the imported file, or null if it belongs to a package. */
function ownFile(file, address) {
  const isOurs = address.startsWith('.') || isIn(address, 'vostrel-sidecar-runtime');
  if (!isOurs) return null;
  const [plain] = address.split('?');
  const path = plain.startsWith('.') ? join(dirname(file), plain).replaceAll(sep, '/') : plain;
  return ENDINGS.map((ending) => path + ending).find((name) => files.has(name)) ?? path;
}

/** Returns the reason why a file must not import another file of the project, or undefined if it may. */
function findImportFault(file, line, target) {
  if (TEST_FILES.test(target)) {
    return `may not import ${target}: it is for tests. Move what the application needs to a separate file.`;
  }
  const allowed = MAY_IMPORT[line];
  if (isInAny(target, [matchingFolderOf(file, line), ...allowed])) return;
  return `may not import ${target}. "${line}" may import ${['itself', ...allowed].join(', ')}.`;
}

/** Returns the reason why a file must not import a file in a higher layer, or undefined if it may. */
function findLayerFault(file, target) {
  const layeredFolder = Object.keys(LAYERS).find(
    (folder) => isIn(file, folder) && isIn(target, folder),
  );
  if (!layeredFolder) return;
  const pathInFolder = (path) => path.slice(layeredFolder.length + 1);
  const isAboveAllLayers = !pathInFolder(file).includes('/');
  const isException = LAYER_EXCEPTIONS[file]?.includes(pathInFolder(target));
  if (isAboveAllLayers || isException) return;

  const layers = LAYERS[layeredFolder];
  const [fileLayer] = pathInFolder(file).split('/');
  const [targetLayer] = pathInFolder(target).split('/');
  if (layers.indexOf(targetLayer) <= layers.indexOf(fileLayer)) return;
  return `may not import ${target}: "${targetLayer}" is a higher layer than "${fileLayer}". Receive it as a parameter, or move the shared code to "${fileLayer}" or a lower layer.`;
}

/** Returns the reason why a file must not use a package, or undefined if it may. */
function findPackageFault(file, address) {
  const name = isBuiltin(address) ? 'node' : address;
  const mayUse = (folder) => isInAny(name, MAY_USE[folder] ?? []);
  if (mayUse(findEntry(file, MAY_USE))) return;
  const allowedFolders = Object.keys(MAY_USE).filter(mayUse);
  let advice = 'To allow this import, add the package to MAY_USE in scripts/check-imports.mjs.';
  if (allowedFolders.length > 0) {
    advice = `Only these files and folders may import ${address}: ${allowedFolders.join(', ')}. Use their exports instead.`;
  }
  return `may not use ${address}. ${RIGHT_WAYS[name] ?? advice}`;
}

const faults = [];
for (const file of files) {
  const line = findEntry(file, MAY_IMPORT);
  if (!line || TEST_FILES.test(file) || BUILD_FILES.test(file)) continue;
  const text = await readFile(join(root, file), 'utf8');
  const addFault = (fault) => fault && faults.push(`${file} ${fault}`);
  for (const { groups } of text.matchAll(ADDRESSES)) {
    const address = groups.from ?? groups.imported ?? groups.required;
    const target = ownFile(file, address);
    if (target === null) addFault(findPackageFault(file, address));
    else addFault(findImportFault(file, line, target) ?? findLayerFault(file, target));
  }
  const isDoor = isInAny(file, ['app/renderer/services', 'app/renderer/bridge.d.ts']);
  if (isIn(file, 'app/renderer') && !isDoor && /\bDesktopBridge\b/.test(text)) {
    addFault(`may not use window.DesktopBridge. Call the main process through ${DOORS} instead.`);
  }
}
if (faults.length > 0) {
  console.error(
    `${faults.join('\n')}\n\nThe allowed imports are listed in scripts/check-imports.mjs.`,
  );
  process.exitCode = 1;
}
