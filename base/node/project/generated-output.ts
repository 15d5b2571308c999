const isAny =
  (names: readonly string[]) =>
  (name: string): boolean =>
    names.includes(name);

/** People call folders of their own like this, too. */
const OFTEN_OUTPUT = ['vendor', 'dist', 'build', 'out', 'target', 'obj'];
const ALWAYS_OUTPUT = [
  'node_modules',
  'bower_components',
  '.npm',
  '.npm-cache',
  '.pnpm-store',
  '.venv',
  'venv',
  '__pycache__',
  '.tox',
  '.nox',
  '.pytest_cache',
  '.mypy_cache',
  '.ruff_cache',
  '.hypothesis',
  '.nyc_output',
  'coverage',
  '.cache',
  '.parcel-cache',
  '.turbo',
  '.vite',
  '.next',
  '.nuxt',
  '.svelte-kit',
  '.angular',
  '.gradle',
  '.m2',
  '.terraform',
  '.terragrunt-cache',
  '.serverless',
  '.aws-sam',
  'cdk.out',
  '.expo',
  '.expo-shared',
  '.dart_tool',
  '.pub-cache',
  'pods',
  'deriveddata',
];
const PATHS = ['.yarn/cache', '.yarn/unplugged', '.yarn/sdks'];
const FILES = [
  '.ds_store',
  'thumbs.db',
  '.localized',
  '.eslintcache',
  '.stylelintcache',
  '.coverage',
  'coverage-final.json',
];
const PATH_FILES = ['.yarn/build-state.yml', '.yarn/install-state.gz'];

const isAmbiguous = isAny(OFTEN_OUTPUT);
const isOutput = isAny(ALWAYS_OUTPUT);
/** Most paths have none of these anywhere: of very many, no parts are looked at. */
const MAY_BE_OUTPUT = new RegExp(
  [...OFTEN_OUTPUT, ...ALWAYS_OUTPUT, ...PATHS].join('|').replaceAll('.', '\\.'),
  'i',
);

function foldersOf(path: string, isDirectory: boolean): string[] {
  const parts = path.split('/');
  return isDirectory ? parts : parts.slice(0, -1);
}

const isUnmistakable = (folders: readonly string[]) => {
  const names = folders.map((name) => name.toLowerCase());
  const joined = `/${names.join('/')}/`;
  return names.some(isOutput) || PATHS.some((path) => joined.includes(`/${path}/`));
};

/** The outermost folder whose name leaves open whether a program or a person fills it. */
export function ambiguousFolder(path: string, isDirectory: boolean): string | null {
  const folders = foldersOf(path, isDirectory);
  const depth = folders.findIndex((name) => isAmbiguous(name.toLowerCase()));
  return depth < 0 ? null : folders.slice(0, depth + 1).join('/');
}

/**
 * Whether a path lies in what a program has made and can make again. Whoever knows which folders people
 * fill themselves says so; without that, every name counts that is usual for output.
 */
export function generatedDirectory(
  path: string,
  isDirectory: boolean,
  isKept: (folder: string) => boolean = () => false,
): boolean {
  if (!MAY_BE_OUTPUT.test(path)) return false;
  if (isUnmistakable(foldersOf(path, isDirectory))) return true;
  const folder = ambiguousFolder(path, isDirectory);
  return folder !== null && !isKept(folder);
}

export function generatedFile(path: string): boolean {
  const plain = path.toLowerCase();
  const name = plain.slice(plain.lastIndexOf('/') + 1);
  return (
    FILES.includes(name) ||
    PATH_FILES.some((file) => plain === file || plain.endsWith(`/${file}`)) ||
    /\.(?:log|tsbuildinfo)$/.test(name)
  );
}

/** Databases and what users have uploaded: copied while they are in use they would be damaged. */
export const dataDirectory = (parts: readonly string[]): boolean =>
  parts.some((part) =>
    /^(?:uploads|databases|database|db)$|\.(?:leveldb|rocksdb|indexeddb)$/i.test(part),
  );
