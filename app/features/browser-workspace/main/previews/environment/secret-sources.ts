import { dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { parseDotenv } from '../../../../../../base/common/dotenv';
import { isRecord } from '../../../../../../base/common/is-record';
import { isPathInsideRoot } from '../../../../../../base/node/file-identity';
import { readPackageManifest } from '../../../../../../base/node/project/package-manager';
import { getProjectFiles } from '../../../../../../base/node/project/project-files';
import { MAX_SECRET_BYTES } from '../../../../../../base/node/redaction';
import { isEnvFileName, readEnvFileSnapshotSecure, resolveSecureEnvPath } from './env-file';
import { ENV_NAME_RE, isBoundedText } from './env-request-limits';
import { readKnownValues } from './project-env-file';

/** What users have typed into an environment file. Whoever works in a folder that holds it has them. */
export interface PreviewSecretSource {
  version: number;
  /** Of the chat that asked for them. */
  workspaceId: string;
  envFilePath: string;
  secretNames: string[];
  /** What was typed beside the secrets. */
  otherNames?: string[];
}

/** Which files a dev server reads, the last one's word before the others'. */
const READ_BY_SERVERS = ['.env', '.env.local', '.env.development', '.env.development.local'];

/** Why a workspace's server may not start: what it prints could show a secret. */
export class SecretRestorationError extends Error {
  override name = 'SecretRestorationError';

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

/** Why a value can't be a secret that is taken out of logs; null for one that can. */
export function secretValueFault(
  value: string,
): 'secret_value_multiline' | 'secret_value_too_large' | null {
  if (Buffer.byteLength(value) > MAX_SECRET_BYTES) return 'secret_value_too_large';
  return /[\r\n]/.test(value) ? 'secret_value_multiline' : null;
}

const invalid = (what: string) =>
  new SecretRestorationError('invalid_secret_source_metadata', `Persisted preview secret ${what}`);

const areNames = (names: unknown): names is string[] =>
  Array.isArray(names) && names.every((name) => ENV_NAME_RE.test(String(name)));

/** Remembers which files hold what users have typed, and reads it from there. */
export class SecretSources {
  private readonly sources = new Map<string, PreviewSecretSource>();
  /** Of workspaces whose saved sources make no sense. */
  private readonly faults = new Map<string, SecretRestorationError>();

  list = (): PreviewSecretSource[] => structuredClone([...this.sources.values()]);

  hydrate(saved: readonly unknown[]): void {
    this.sources.clear();
    this.faults.clear();
    for (const source of saved.filter(isRecord)) {
      const workspaceId = typeof source.workspaceId === 'string' ? source.workspaceId : '';
      if (!workspaceId) continue;
      try {
        this.add(checked(source));
      } catch (error) {
        this.faults.set(workspaceId, error as SecretRestorationError);
      }
    }
  }

  /** Names of earlier requests stay: their values may still be printed. */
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

  /** What was typed anew stands for what could not be used. */
  renew(source: PreviewSecretSource): void {
    this.add(source);
    this.faults.delete(source.workspaceId);
  }

  /** A chat that goes on in another folder needs there what it needed before. */
  takeOver(workspaceId: string, from: string, to: string): void {
    for (const source of this.within(from)) {
      const envFilePath = join(to, relative(from, source.envFilePath));
      this.add({ ...source, workspaceId, envFilePath });
    }
  }

  /** With all that lies in its folder. */
  forget(workspaceId: string, folder: string | null): void {
    for (const { envFilePath } of folder ? this.within(folder) : []) {
      this.sources.delete(envFilePath);
    }
    this.faults.delete(workspaceId);
  }

  /** The secrets in a workspace's folder as its files have them now, whichever chat asked for them. */
  async loadSecretValues(workspaceId: string, projectRoot: string): Promise<string[]> {
    const fault = this.faults.get(workspaceId);
    if (fault) throw fault;
    const values = new Set<string>();
    for (const source of this.within(projectRoot)) {
      for (const value of await readSecrets(source, projectRoot)) values.add(value);
    }
    return [...values];
  }

  /**
   * What was typed with a "$" for a server in `cwd`. Readers of such files take what follows the sign for
   * a variable, each in its own way; only from the environment do they take a value as it stands. Options for
   * Node.js are empty where files have them: there they count only as long as the environment has none.
   */
  async loadLiteralValues(projectRoot: string, cwd: string): Promise<Record<string, string>> {
    const folders = this.within(projectRoot)
      .map(({ envFilePath }) => dirname(envFilePath))
      .filter((folder) => isPathInsideRoot(folder, cwd) || isPathInsideRoot(cwd, folder));
    const literals = new Map<string, string>();
    for (const folder of [...new Set(folders)].sort((one, other) => one.length - other.length)) {
      const isNext = await isNextProject(folder);
      for (const path of READ_BY_SERVERS.map((name) => join(folder, name))) {
        const source = this.sources.get(path);
        const typed = new Set([...(source?.secretNames ?? []), ...(source?.otherNames ?? [])]);
        for (const [name, value] of await readKnownValues([{ root: projectRoot, path }])) {
          if (typed.has(name) && value.includes('$')) {
            literals.set(name, isNext ? value.replaceAll('$', '\\$') : value);
          } else literals.delete(name);
        }
      }
    }
    const own = READ_BY_SERVERS.map((name) => ({ root: projectRoot, path: join(cwd, name) }));
    if ((await readKnownValues(own)).has('NODE_OPTIONS')) literals.set('NODE_OPTIONS', '');
    return Object.fromEntries(literals);
  }

  within = (folder: string): PreviewSecretSource[] =>
    [...this.sources.values()].filter(({ envFilePath }) => isPathInsideRoot(folder, envFilePath));
}

function checked(source: Record<string, unknown>): PreviewSecretSource {
  const { version, workspaceId, envFilePath, secretNames, otherNames = [] } = source;
  const isPath =
    isBoundedText(envFilePath) && isAbsolute(envFilePath) && isEnvFileName(envFilePath);
  if (version !== 1 || !isBoundedText(workspaceId) || !isPath) {
    throw invalid('metadata is invalid; preview start was blocked.');
  }
  if (!areNames(secretNames) || !areNames(otherNames)) {
    throw invalid('names are invalid; preview start was blocked.');
  }
  return { version, workspaceId, envFilePath, secretNames, otherNames };
}

/**
 * Where a file of its own folder has the name, too, Next.js looks for variables in the environment's value
 * as well, and takes the escapes away. In a repository of several packages others may start it.
 */
async function isNextProject(folder: string): Promise<boolean> {
  const manifest = await readPackageManifest(getProjectFiles(folder));
  const lists = [manifest?.dependencies, manifest?.devDependencies];
  return lists.some((list) => isRecord(list) && 'next' in list);
}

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
    const fault = secretValueFault(value);
    if (fault === null) return [value];
    const reason =
      fault === 'secret_value_multiline'
        ? 'contains a line break. Use a single-line or base64-encoded value.'
        : 'exceeds the redaction limit; preview start was blocked.';
    throw new SecretRestorationError(fault, `Expected secret ${name} ${reason}`);
  });
}
