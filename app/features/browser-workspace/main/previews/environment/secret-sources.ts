import { dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { needsDotenvEscapes, parseDotenv } from '../../../../../../base/common/dotenv';
import { isRecord } from '../../../../../../base/common/is-record';
import { isPathInsideRoot } from '../../../../../../base/node/file-identity';
import { readPackageManifest } from '../../../../../../base/node/project/package-manager';
import { getProjectFiles } from '../../../../../../base/node/project/project-files';
import { MAX_SECRET_BYTES } from '../../../../../../base/node/redaction';
import { isEnvFileName, readEnvFileSnapshotSecure, resolveSecureEnvPath } from './env-file';
import { ENV_NAME_RE, isNonEmptyTextUpTo4096Characters } from './env-request-limits';
import { readEnvFileValues } from './project-env-file';

/**
 * An environment file with values that users have entered. The values are used for every workspace whose folder
 * contains the file.
 */
export interface PreviewSecretSource {
  version: number;
  /** The workspace of the chat for which the user entered the values. */
  workspaceId: string;
  envFilePath: string;
  secretNames: string[];
  /** The names of the variables that aren't secret. */
  otherNames?: string[];
}

/** The environment files that development servers read. Later files override earlier ones. */
const SERVER_ENV_FILES = ['.env', '.env.local', '.env.development', '.env.development.local'];

/**
 * Thrown if the saved secrets can't be read. The development server must then not start, because the secrets couldn't
 * be removed from its output.
 */
export class SecretRestorationError extends Error {
  override name = 'SecretRestorationError';

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

/**
 * Returns why a value can't be used as a secret, or null if it can. Only values that can be removed from the server's
 * output are usable.
 */
export function findSecretValueError(
  value: string,
): 'secret_value_multiline' | 'secret_value_too_large' | null {
  if (Buffer.byteLength(value) > MAX_SECRET_BYTES) return 'secret_value_too_large';
  return /[\r\n]/.test(value) ? 'secret_value_multiline' : null;
}

const createMetadataError = (what: string) =>
  new SecretRestorationError('invalid_secret_source_metadata', `Persisted preview secret ${what}`);

const areNames = (names: unknown): names is string[] =>
  Array.isArray(names) && names.every((name) => ENV_NAME_RE.test(String(name)));

/** Keeps track of the environment files that contain values entered by users, and reads the values from them. */
export class SecretSources {
  private readonly sources = new Map<string, PreviewSecretSource>();
  /** The errors to report for workspaces whose saved data is invalid. */
  private readonly faults = new Map<string, SecretRestorationError>();

  list = (): PreviewSecretSource[] => structuredClone([...this.sources.values()]);

  hydrate(saved: readonly unknown[]): void {
    this.sources.clear();
    this.faults.clear();
    for (const savedSource of saved.filter(isRecord)) {
      const workspaceId =
        typeof savedSource.workspaceId === 'string' ? savedSource.workspaceId : '';
      if (!workspaceId) continue;
      try {
        this.add(validateSource(savedSource));
      } catch (error) {
        this.faults.set(workspaceId, error as SecretRestorationError);
      }
    }
  }

  /**
   * Adds an environment file. Variables from earlier calls stay secret, because a running server may still print them.
   */
  add({ envFilePath, secretNames, otherNames = [], ...source }: PreviewSecretSource): void {
    const path = resolve(envFilePath);
    const held = this.sources.get(path);
    const secrets = new Set([...(held?.secretNames ?? []), ...secretNames]);
    const others = new Set([...(held?.otherNames ?? []), ...otherNames]);
    this.sources.set(path, {
      ...source,
      envFilePath: path,
      secretNames: [...secrets],
      otherNames: [...others],
    });
  }

  addEnteredValues(source: PreviewSecretSource): void {
    this.add(source);
    this.faults.delete(source.workspaceId);
  }

  /**
   * Called when a chat moves to another folder of its project. Adds the environment files at the same relative paths in
   * the new folder.
   */
  takeOver(workspaceId: string, from: string, to: string): void {
    for (const source of this.listInFolder(from)) {
      const envFilePath = join(to, relative(from, source.envFilePath));
      this.add({ ...source, workspaceId, envFilePath });
    }
  }

  forget(workspaceId: string, folder: string | null): void {
    for (const { envFilePath } of folder ? this.listInFolder(folder) : []) {
      this.sources.delete(envFilePath);
    }
    this.faults.delete(workspaceId);
  }

  /** Reads the current secrets from all files in a workspace's folder, including those that other chats requested. */
  async loadSecretValues(workspaceId: string, projectRoot: string): Promise<string[]> {
    const fault = this.faults.get(workspaceId);
    if (fault) throw fault;
    const values = new Set<string>();
    for (const source of this.listInFolder(projectRoot)) {
      for (const value of await readSecrets(source, projectRoot)) values.add(value);
    }
    return [...values];
  }

  /**
   * Returns the entered values that a server in `cwd` could read incorrectly from an environment file, so that it gets
   * them as environment variables. These are values with "$", which would start a variable name, and values that need
   * escaped quotes or backslashes.
   */
  async loadLiteralValues(projectRoot: string, cwd: string): Promise<Record<string, string>> {
    const folders = this.listInFolder(projectRoot)
      .map(({ envFilePath }) => dirname(envFilePath))
      .filter((folder) => isPathInsideRoot(folder, cwd) || isPathInsideRoot(cwd, folder));
    const literals = new Map<string, string>();
    for (const folder of [...new Set(folders)].sort(
      (first, second) => first.length - second.length,
    )) {
      const isNext = await isNextProject(folder);
      for (const path of SERVER_ENV_FILES.map((name) => join(folder, name))) {
        const source = this.sources.get(path);
        const typed = new Set([...(source?.secretNames ?? []), ...(source?.otherNames ?? [])]);
        for (const [name, value] of await readEnvFileValues([{ root: projectRoot, path }])) {
          if (typed.has(name) && (value.includes('$') || needsDotenvEscapes(value))) {
            literals.set(name, isNext ? value.replaceAll('$', '\\$') : value);
          } else literals.delete(name);
        }
      }
    }
    const own = SERVER_ENV_FILES.map((name) => ({ root: projectRoot, path: join(cwd, name) }));
    if ((await readEnvFileValues(own)).has('NODE_OPTIONS')) literals.set('NODE_OPTIONS', '');
    return Object.fromEntries(literals);
  }

  listInFolder = (folder: string): PreviewSecretSource[] =>
    [...this.sources.values()].filter(({ envFilePath }) => isPathInsideRoot(folder, envFilePath));
}

function validateSource(source: Record<string, unknown>): PreviewSecretSource {
  const { version, workspaceId, envFilePath, secretNames, otherNames = [] } = source;
  const isPath =
    isNonEmptyTextUpTo4096Characters(envFilePath) &&
    isAbsolute(envFilePath) &&
    isEnvFileName(envFilePath);
  if (version !== 1 || !isNonEmptyTextUpTo4096Characters(workspaceId) || !isPath) {
    throw createMetadataError('metadata is invalid; preview start was blocked.');
  }
  if (!areNames(secretNames) || !areNames(otherNames)) {
    throw createMetadataError('names are invalid; preview start was blocked.');
  }
  return { version, workspaceId, envFilePath, secretNames, otherNames };
}

/**
 * Returns whether the package uses Next.js. Next.js replaces "$NAME" even in values that it gets as environment
 * variables, so "$" must be escaped in these values.
 */
async function isNextProject(folder: string): Promise<boolean> {
  const manifest = await readPackageManifest(getProjectFiles(folder));
  const lists = [manifest?.dependencies, manifest?.devDependencies];
  return lists.some((list) => isRecord(list) && 'next' in list);
}

/**
 * Reads the values that have to be removed from the server's output. Throws an error if any can't be read or removed,
 * because the server must not be started then.
 */
async function readSecrets(
  { envFilePath, secretNames }: PreviewSecretSource,
  projectRoot: string,
): Promise<string[]> {
  let text: string;
  try {
    if ((await resolveSecureEnvPath(projectRoot, envFilePath)) !== envFilePath) {
      throw new SecretRestorationError(
        'secret_source_changed',
        'A persisted env secret source changed location; preview start was blocked.',
      );
    }
    text = (await readEnvFileSnapshotSecure(projectRoot, envFilePath)).content;
  } catch (error) {
    if (error instanceof SecretRestorationError) throw error;
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw new SecretRestorationError(
      'secret_source_unreadable',
      'A persisted env secret source is missing, unreadable, or unsafe; preview start was blocked.',
    );
  }
  const assigned = parseDotenv(text);
  return secretNames.flatMap((name) => {
    const value = assigned.get(name);
    if (!value) return [];
    const fault = findSecretValueError(value);
    if (fault === null) return [value];
    const reason =
      fault === 'secret_value_multiline'
        ? 'contains a line break. Use a single-line or base64-encoded value.'
        : 'exceeds the redaction limit; preview start was blocked.';
    throw new SecretRestorationError(fault, `Expected secret ${name} ${reason}`);
  });
}
