import { mergeDotenv } from '../../../../../../base/common/dotenv';
import {
  assertIgnoredAndUntracked,
  EnvFileError,
  MAX_ENV_FILE_BYTES,
  readEnvFileSnapshotSecure,
  writeEnvFileSecure,
} from './env-file';
import type { EnvFile } from './project-env-file';

/**
 * Writes the values into an environment file, and creates the file if necessary. `beforeWrite` is called after all
 * checks, and can still prevent the change by throwing an error.
 */
export async function mergeIntoEnvFile(
  { root, path }: EnvFile,
  values: ReadonlyMap<string, string>,
  beforeWrite: () => Promise<void>,
): Promise<void> {
  await assertIgnoredAndUntracked(path);
  const existing = await readEnvFileSnapshotSecure(root, path).catch((error) => {
    if (error.code === 'ENOENT') return null;
    throw error;
  });
  const text = mergeDotenv(existing?.content ?? '', values);
  if (Buffer.byteLength(text) > MAX_ENV_FILE_BYTES) {
    throw new EnvFileError(
      'env_file_too_large',
      `Merged env file exceeds the ${MAX_ENV_FILE_BYTES}-byte limit.`,
    );
  }
  await beforeWrite();
  await writeEnvFileSecure(root, path, text, existing);
}
