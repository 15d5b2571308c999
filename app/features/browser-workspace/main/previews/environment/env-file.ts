import { constants, type Stats } from 'node:fs';
import { lstat, open, realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { writeFileAtomically } from '../../../../../../base/node/atomic-file';
import {
  isPathInsideRoot,
  NO_FOLLOW_FLAGS,
  sameFileIdentity,
} from '../../../../../../base/node/file-identity';
import { readFileStatus } from '../../../../../../base/node/file-status';
import {
  addLocalIgnoreRules,
  getCheckoutRoot,
  hasGitEntry,
  runGitCommand,
} from '../../../../../../base/node/git';
import { removeLeftoverTemporaryFiles } from '../../../../../../base/node/verified-file';

const TEMPORARY_FILE_PATTERN = '.env*.tmp-*';

export const MAX_ENV_FILE_BYTES = 262_144;

const ENV_FILE_NAME = /^\.env(?:\..+)?$/;
/** Returns whether values may be written to a file with this name. This is also true for `.env.example`. */
export const isEnvFileName = (path: string): boolean => ENV_FILE_NAME.test(basename(path));

/** The reason why an environment file can't be read or written. */
export class EnvFileError extends Error {
  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

/** The content of a file, with metadata from the same time. The metadata shows whether the file has changed since. */
interface EnvFileSnapshot {
  content: string;
  identity: Pick<Stats, 'dev' | 'ino' | 'size' | 'mtimeMs' | 'ctimeMs'>;
}

/**
 * Returns the real path of an environment file in the project. The file doesn't have to exist. Throws an error for a
 * path that isn't allowed.
 */
export async function resolveSecureEnvPath(
  projectRoot: string | null,
  requested: string,
): Promise<string> {
  if (!projectRoot) {
    throw new EnvFileError(
      'missing_project_root',
      'Env file writes require a trusted project workspace.',
    );
  }
  const root = await realpath(projectRoot);
  const target = resolve(root, requested);
  if (!isEnvFileName(target)) {
    throw new EnvFileError('bad_env_filename', 'Env file name must match .env or .env.*.');
  }
  const status = await readFileStatus(target);
  if (status?.isSymbolicLink()) {
    throw new EnvFileError('env_file_symlink', 'Env file path must not be a symlink.');
  }
  const real = status
    ? await realpath(target)
    : join(await realpath(dirname(target)), basename(target));
  if (!isEnvFileName(real)) {
    throw new EnvFileError('bad_env_filename', 'Env file name must resolve to .env or .env.*.');
  }
  if (!isPathInsideRoot(root, real)) {
    throw new EnvFileError(
      'env_path_escape',
      'Env file must resolve inside the project workspace.',
    );
  }
  return real;
}

/**
 * Throws an error if git tracks the file or doesn't ignore it, because the values in the file could then get into a
 * commit.
 */
export async function assertIgnoredAndUntracked(target: string): Promise<void> {
  // Runs git in the file's own folder, because this folder may be in a nested repository.
  const folder = dirname(target);
  const git = (...args: string[]) => runGitCommand(args, folder);
  const repository = await git('rev-parse', '--git-dir');
  if (repository.code !== 0) {
    const output = `${repository.stderr}\n${repository.stdout}`.toLowerCase();
    if (output.includes('not a git repo')) return;
    throw new EnvFileError(
      'git_repository_check_failed',
      'Unable to verify the project Git repository.',
    );
  }
  const [tracked, ignored] = await Promise.all([
    git('--literal-pathspecs', 'ls-files', '--error-unmatch', '--', basename(target)),
    git('check-ignore', '-q', '--', basename(target)),
  ]);
  if (tracked.code === 0) {
    throw new EnvFileError('env_file_tracked', 'Refusing to write a git-tracked env file.');
  }
  if (tracked.code !== 1 || tracked.spawnError || ignored.code > 1) {
    throw new EnvFileError(
      'git_safety_check_failed',
      'Unable to verify the env file Git safety state.',
    );
  }
  if (ignored.code !== 0) {
    throw new EnvFileError(
      'env_file_not_ignored',
      'Refusing to write an env file that is not ignored by git.',
    );
  }
}

const createFileChangedError = () =>
  new EnvFileError('env_file_changed', 'Env secret source changed while opening.');
const createFileTooLargeError = () =>
  new EnvFileError(
    'env_file_too_large',
    `Env secret source exceeds the ${MAX_ENV_FILE_BYTES}-byte limit.`,
  );

/**
 * Reads an environment file, with the data that identifies this version of the file. Throws an error with the code
 * "ENOENT" if the file doesn't exist.
 */
export async function readEnvFileSnapshotSecure(
  projectRoot: string | null,
  requested: string,
): Promise<EnvFileSnapshot> {
  const path = await resolveSecureEnvPath(projectRoot, requested);
  const file = await open(path, constants.O_RDONLY | NO_FOLLOW_FLAGS);
  try {
    const identity = await file.stat();
    if (!identity.isFile()) {
      throw new EnvFileError('env_file_not_regular', 'Env secret source must be a regular file.');
    }
    if (identity.size > MAX_ENV_FILE_BYTES) throw createFileTooLargeError();
    // Checks the path again, because someone may have replaced the file or a folder before it was opened.
    const isSamePath = (await resolveSecureEnvPath(projectRoot, path)) === path;
    if (!isSamePath || !sameFileIdentity(await lstat(path), identity)) {
      throw createFileChangedError();
    }
    const content = await file.readFile('utf8');
    if (Buffer.byteLength(content) > MAX_ENV_FILE_BYTES) throw createFileTooLargeError();
    return { content, identity };
  } finally {
    await file.close();
  }
}

const isSameFile = (status: Stats, { identity }: EnvFileSnapshot): boolean =>
  status.isFile() &&
  status.nlink === 1 &&
  sameFileIdentity(status, identity) &&
  status.size === identity.size &&
  status.mtimeMs === identity.mtimeMs &&
  status.ctimeMs === identity.ctimeMs;

/**
 * Replaces the file that was read before, or creates one if there was none. Throws an error if the file has changed
 * in the meantime.
 */
export async function writeEnvFileSecure(
  projectRoot: string | null,
  target: string,
  text: string,
  expected: EnvFileSnapshot | null,
): Promise<void> {
  if (Buffer.byteLength(text) > MAX_ENV_FILE_BYTES) {
    throw new EnvFileError(
      'env_file_too_large',
      `Env file exceeds the ${MAX_ENV_FILE_BYTES}-byte limit.`,
    );
  }
  const changed = (how: string) =>
    new EnvFileError('env_file_changed', `Env target ${how} before replacement.`);
  await removeLeftoverTemporaryFiles(target);
  const folder = dirname(target);
  // If this process is killed, its temporary file stays in the folder. Make git ignore it.
  if (hasGitEntry(getCheckoutRoot(folder)))
    await addLocalIgnoreRules(folder, [TEMPORARY_FILE_PATTERN]);
  const mayReplace = async () => {
    if ((await resolveSecureEnvPath(projectRoot, target)) !== target) throw changed('changed');
    const status = await readFileStatus(target);
    if (!expected && status) throw changed('appeared');
    if (expected && !(status && isSameFile(status, expected))) throw changed('changed');
  };
  await writeFileAtomically(target, text, 0o600, { mayReplace });
}
