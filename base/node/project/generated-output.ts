const isOneOf =
  (names: readonly string[]) =>
  (name: string): boolean =>
    names.includes(name);

/** The names of folders that usually contain generated files, but that people also use for their own files. */
const AMBIGUOUS_NAMES = ['vendor', 'dist', 'build', 'out', 'target', 'obj'];
const GENERATED_NAMES = [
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

const isAmbiguousName = isOneOf(AMBIGUOUS_NAMES);
const isGeneratedName = isOneOf(GENERATED_NAMES);
/**
 * Matches paths that may be in a folder of generated files. This quickly excludes most paths, because it would be slow
 * to split every path of a large project into its folders.
 */
const MAY_BE_GENERATED = new RegExp(
  [...AMBIGUOUS_NAMES, ...GENERATED_NAMES, ...PATHS].join('|').replaceAll('.', '\\.'),
  'i',
);

function foldersOf(path: string, isDirectory: boolean): string[] {
  const parts = path.split('/');
  return isDirectory ? parts : parts.slice(0, -1);
}

const isAlwaysGenerated = (folders: readonly string[]) => {
  const names = folders.map((name) => name.toLowerCase());
  const joined = `/${names.join('/')}/`;
  return names.some(isGeneratedName) || PATHS.some((path) => joined.includes(`/${path}/`));
};

/**
 * Returns the first folder in a path with a name such as `build` or `out`, which may contain generated files or the
 * user's own files. Returns null if there is none.
 */
export function findFolderNamedLikeBuildOutput(path: string, isDirectory: boolean): string | null {
  const folders = foldersOf(path, isDirectory);
  const depth = folders.findIndex((name) => isAmbiguousName(name.toLowerCase()));
  return depth < 0 ? null : folders.slice(0, depth + 1).join('/');
}

/**
 * Returns whether a path is in a folder of generated files, such as build output. A folder such as `build` may also
 * contain the user's own files. It doesn't count as generated if `isKept` returns true for it.
 */
export function generatedDirectory(
  path: string,
  isDirectory: boolean,
  isKept: (folder: string) => boolean = () => false,
): boolean {
  if (!MAY_BE_GENERATED.test(path)) return false;
  if (isAlwaysGenerated(foldersOf(path, isDirectory))) return true;
  const folder = findFolderNamedLikeBuildOutput(path, isDirectory);
  return folder !== null && !isKept(folder);
}

export function generatedFile(path: string): boolean {
  const lowerCasePath = path.toLowerCase();
  const name = lowerCasePath.slice(lowerCasePath.lastIndexOf('/') + 1);
  return (
    FILES.includes(name) ||
    PATH_FILES.some((file) => lowerCasePath === file || lowerCasePath.endsWith(`/${file}`)) ||
    /\.(?:log|tsbuildinfo)$/.test(name)
  );
}

/**
 * Returns whether a path is in a folder of databases or uploaded files. If an app changes such a file while it is being
 * copied, the copy may be damaged.
 */
export const dataDirectory = (parts: readonly string[]): boolean =>
  parts.some((part) =>
    /^(?:uploads|databases|database|db)$|\.(?:leveldb|rocksdb|indexeddb)$/i.test(part),
  );
