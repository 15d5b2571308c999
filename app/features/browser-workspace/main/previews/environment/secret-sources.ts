import { isAbsolute, resolve } from 'node:path';
import { parseDotenv } from '../../../../../../base/common/dotenv';
import { isRecord } from '../../../../../../base/common/is-record';
import { MOST_SECRET_BYTES } from '../../../../../../base/node/redaction';
import {
  EnvFileError,
  isEnvFileName,
  readEnvFileSnapshotSecure,
  resolveSecureEnvPath,
} from './env-file';
import { ENV_NAME_RE, isBoundedText } from './env-request-limits';

const MOST_SOURCES = 16;
const MOST_NAMES = 64;

/** Which secrets of a workspace lie in which of its files. */
export interface PreviewSecretSource {
  version: number;
  workspaceId: string;
  envFilePath: string;
  secretNames: string[];
}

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
  if (Buffer.byteLength(value) > MOST_SECRET_BYTES) return 'secret_value_too_large';
  return /[\r\n]/.test(value) ? 'secret_value_multiline' : null;
}

const invalid = (what: string) =>
  new SecretRestorationError('invalid_secret_source_metadata', `Persisted preview secret ${what}`);

const keyOf = (workspaceId: string, path: string) => `${workspaceId}\0${resolve(path)}`;

/** Remembers where the secrets of previews are, and reads them from there. */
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
      if (!workspaceId || this.faults.has(workspaceId)) continue;
      try {
        const { envFilePath, secretNames } = this.check(source, workspaceId);
        const key = keyOf(workspaceId, envFilePath);
        this.sources.set(key, {
          version: 1,
          workspaceId,
          envFilePath: resolve(envFilePath),
          secretNames,
        });
      } catch (error) {
        this.forget(workspaceId);
        this.faults.set(workspaceId, error as SecretRestorationError);
      }
    }
  }

  private check(
    { version, envFilePath, secretNames }: Record<string, unknown>,
    workspaceId: string,
  ): Pick<PreviewSecretSource, 'envFilePath' | 'secretNames'> {
    const isPath =
      isBoundedText(envFilePath) && isAbsolute(envFilePath) && isEnvFileName(envFilePath);
    if (version !== 1 || !isBoundedText(workspaceId) || !isPath || !Array.isArray(secretNames)) {
      throw invalid('metadata is invalid; preview start was blocked.');
    }
    if (secretNames.length === 0 || secretNames.length > MOST_NAMES) {
      throw new SecretRestorationError(
        'too_many_secret_names',
        `Persisted preview secret metadata must contain 1-${MOST_NAMES} names per source.`,
      );
    }
    const areNames = secretNames.every((name) => ENV_NAME_RE.test(String(name)));
    if (!areNames || new Set(secretNames).size < secretNames.length) {
      throw invalid('names are invalid; preview start was blocked.');
    }
    if (this.of(workspaceId).length >= MOST_SOURCES) {
      throw new SecretRestorationError(
        'too_many_secret_sources',
        `Persisted preview metadata exceeds ${MOST_SOURCES} secret sources.`,
      );
    }
    if (this.sources.has(keyOf(workspaceId, envFilePath))) {
      throw invalid('metadata contains a duplicate source.');
    }
    return { envFilePath, secretNames };
  }

  /**
   * The source as it will be once the file has this text. Names of earlier requests stay as long as
   * there is room for them: their values may still be printed.
   */
  prepare(
    workspaceId: string,
    envFilePath: string,
    names: readonly string[],
    text: string,
  ): PreviewSecretSource | null {
    const held = this.sources.get(keyOf(workspaceId, envFilePath));
    if (names.length === 0) return null;
    if (!held && this.of(workspaceId).length >= MOST_SOURCES) {
      throw new EnvFileError(
        'too_many_secret_sources',
        `Preview cannot retain more than ${MOST_SOURCES} env secret sources.`,
      );
    }
    let secretNames = [...new Set([...(held?.secretNames ?? []), ...names])];
    if (secretNames.length > MOST_NAMES) {
      const assigned = parseDotenv(text);
      secretNames = secretNames.filter((name) => names.includes(name) || assigned.has(name));
    }
    if (secretNames.length > MOST_NAMES) {
      throw new EnvFileError(
        'too_many_secret_names',
        `Env secret source cannot retain more than ${MOST_NAMES} names.`,
      );
    }
    return { version: 1, workspaceId, envFilePath, secretNames };
  }

  record(source: PreviewSecretSource): void {
    this.sources.set(keyOf(source.workspaceId, source.envFilePath), source);
    this.faults.delete(source.workspaceId);
  }

  forget(workspaceId: string): void {
    for (const [key, source] of this.sources) {
      if (source.workspaceId === workspaceId) this.sources.delete(key);
    }
    this.faults.delete(workspaceId);
  }

  /** The workspace's secrets as its files have them now. */
  async loadSecretValues(workspaceId: string, projectRoot: string): Promise<string[]> {
    const fault = this.faults.get(workspaceId);
    if (fault) throw fault;
    const values = new Set<string>();
    for (const source of this.of(workspaceId)) {
      for (const value of await readSecrets(source, projectRoot)) values.add(value);
    }
    return [...values];
  }

  private of = (workspaceId: string): PreviewSecretSource[] =>
    [...this.sources.values()].filter((source) => source.workspaceId === workspaceId);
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
