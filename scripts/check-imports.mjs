// Part of `npm run lint`: who may import whom. A folder may import itself and what its line allows;
// an import that nobody thought of fails until somebody adds it here.
import { readdir, readFile } from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';

const WINDOW = ['base/common', 'app/shared', 'app/features/*/contract'];
const MAIN = ['base', 'app/shared', 'app/features/*/contract', 'app/shell/index.ts'];
const SCREEN = [
  ...WINDOW,
  'app/renderer/kit',
  'app/renderer/identity',
  'app/renderer/services',
  'app/renderer/regions.ts',
  'build',
];
const WITH_PROMPT = ['app/renderer/attachments', 'app/renderer/quotes'];

/** The longest path that fits a file is its folder's line; `*` stands for one folder's name. */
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

  'app/shared': ['base/common'],
  'app/shell': ['base', 'app/shared'],
  'app/bridge': [...WINDOW, 'app/features/*/bridge', 'app/shell/page'],
  'app/features/*/contract': ['base/common', 'app/shared'],
  'app/features/*/bridge': [...WINDOW, 'app/bridge'],
  'app/features/*/main': [...MAIN, 'vostrel-sidecar-runtime'],
  'app/main': [...MAIN, 'app/features/*/main', 'vostrel-sidecar-runtime'],
  'app/main/main.ts': ['base', 'app/main', 'app/shell/create-desktop-shell.ts'],

  'app/renderer/bridge.d.ts': ['app/bridge'],
  'app/renderer/kit': ['base/common', 'app/shared', 'app/renderer/styles', 'build'],
  'app/renderer/kit/page': [
    'app/renderer/kit',
    'app/renderer/identity',
    'app/renderer/styles',
    'build',
  ],
  'app/renderer/services': WINDOW,
  'app/renderer/regions.ts': ['app/renderer/services'],
  'app/renderer/*': SCREEN,
  'app/renderer/conversation': [...SCREEN, 'app/renderer/account', 'app/renderer/handoff'],
  // What goes with a prompt: the composer gathers it, the transcript shows it.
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
  // Joins engine, transcript and composer; neither of them knows it.
  'app/renderer/chat': [
    ...SCREEN,
    ...WITH_PROMPT,
    'app/renderer/account',
    'app/renderer/changes',
    'app/renderer/composer',
    'app/renderer/conversation',
    'app/renderer/pull-requests',
    'app/renderer/transcript',
  ],
  'app/renderer/settings': [
    ...SCREEN,
    'app/renderer/account',
    'app/renderer/composer',
    'app/renderer/conversation',
  ],
  // The panel beside the chat: its tools come to it, and know it only by its region.
  'app/renderer/rail': [
    ...SCREEN,
    'app/renderer/changes',
    'app/renderer/conversation',
    'app/renderer/transcript',
  ],
  // What has changed in a chat's checkout; the chat page and the side panel show it.
  'app/renderer/changes': [
    ...SCREEN,
    'app/renderer/account',
    'app/renderer/conversation',
    'app/renderer/handoff',
    'app/renderer/transcript',
  ],
  'app/renderer/changes/page': [...SCREEN, 'app/renderer/changes', 'app/renderer/styles'],
  // How projects are made, brought in and shared.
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
  // The one that puts the screens into their places.
  'app/renderer/frame': [...WINDOW, 'app/renderer'],
};

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const RELATIVE_IMPORT = /(?:\bfrom|\bimport\(?|\bmock\()\s*'(\.{1,2}(?:\/[^'?]*)?)[^']*'/g;
const ENDINGS = ['', '.ts', '.tsx', '.d.ts', '/index.ts'];

const isIn = (path, folder) => {
  const parts = path.split('/');
  return folder.split('/').every((name, place) => name === '*' || name === parts[place]);
};
const lengthOf = (folder) => folder.replaceAll('*', '').length;
const lineFor = (path) =>
  Object.keys(MAY_IMPORT)
    .filter((folder) => isIn(path, folder))
    .sort((a, b) => lengthOf(a) - lengthOf(b))
    .at(-1);

/** The folder itself, with the names that stand for its line's stars. */
const homeOf = (path, folder) => path.split('/').slice(0, folder.split('/').length).join('/');

async function sourceFiles() {
  const folders = ['base', 'app', 'local', 'vostrel-sidecar-runtime'];
  const found = await Promise.all(
    folders.map(async (folder) => {
      const entries = await readdir(join(root, folder), { withFileTypes: true, recursive: true });
      return entries
        .filter((entry) => entry.isFile() && /\.tsx?$/.test(entry.name))
        .map((entry) => relative(root, join(entry.parentPath, entry.name)).replaceAll(sep, '/'));
    }),
  );
  return found.flat().filter((file) => !file.includes('node_modules/'));
}

const files = new Set(await sourceFiles());
const faults = [];
for (const file of files) {
  // Tests and what they share may reach for anything.
  if (/\.test\.tsx?$|-fixture\.tsx?$/.test(file)) continue;
  const line = lineFor(file);
  if (!line) continue;
  const allowed = [homeOf(file, line), ...MAY_IMPORT[line]];
  const text = await readFile(join(root, file), 'utf8');
  for (const [, address] of text.matchAll(RELATIVE_IMPORT)) {
    const path = join(dirname(file), address).replaceAll(sep, '/');
    const target = ENDINGS.map((ending) => path + ending).find((name) => files.has(name)) ?? path;
    if (!allowed.some((folder) => isIn(target, folder))) {
      faults.push(`${file}: "${line}" may not import ${target}`);
    }
  }
}
if (faults.length > 0) {
  console.error(`${faults.join('\n')}\n\nscripts/check-imports.mjs says who may import whom.`);
  process.exitCode = 1;
}
