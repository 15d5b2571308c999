import { createHash, randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { writeFileAtomically } from '../../../../../base/node/atomic-file';
import { throwHandoffError } from '../source/handoff-error';
import type { HandoffWorkspace } from '../source/workspace';
import {
  type FileVersion,
  MAX_PROJECT_SECRET_FILE_BYTES,
  type OwnedFileContent,
  readOwnedFile,
} from './owned-file';
import { findFirstUnignoredPath, preservePrivatePaths } from './private-exclusions';
import { safePath, validateProjectSecretPaths } from './safe-path';

/** A private file of the project, which is never transferred by git. */
export interface ProjectSecretFile {
  path: string;
  /** The content, encoded as Base64. */
  content: string;
}

/** The digest of each private file when it was last sent or received, by path. */
export type SecretBaseline = Record<string, string>;

export const MAX_PROJECT_SECRET_TOTAL_BYTES = 4 * 1024 * 1024;
export const TOO_LARGE =
  'Ignored project configuration exceeds the 4 MiB encrypted transfer limit. The move was stopped; no files were omitted.';

const digestOf = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');
const bytesOf = ({ content }: ProjectSecretFile) => Buffer.from(content, 'base64');

export const secretBaseline = (files: readonly ProjectSecretFile[]): SecretBaseline =>
  Object.fromEntries(files.map((file) => [file.path, digestOf(bytesOf(file))]));

async function assertUntracked({ git }: HandoffWorkspace, paths: readonly string[]): Promise<void> {
  if (paths.length > 0 && (await git(['--literal-pathspecs', 'ls-files', '--', ...paths]))) {
    throwHandoffError('Secret files must be removed from Git tracking.');
  }
}

export async function readProjectSecrets(
  workspace: HandoffWorkspace,
  paths: readonly string[],
): Promise<ProjectSecretFile[]> {
  validateProjectSecretPaths(paths);
  await assertUntracked(workspace, paths);
  if ((await findFirstUnignoredPath(workspace, paths)) !== undefined)
    throwHandoffError(workspace.host.failure);
  const files: ProjectSecretFile[] = [];
  let total = 0;
  for (const path of paths) {
    const fullPath = await safePath(workspace.root, path);
    const file = await readOwnedFile(fullPath);
    if (!file) {
      throwHandoffError(
        'A selected project secret is missing. Restore it or change the selection.',
      );
    }
    // Checks the path again, because a folder in it may have been replaced by a link while the file was read.
    await safePath(workspace.root, path);
    total += file.bytes.length;
    if (total > MAX_PROJECT_SECRET_TOTAL_BYTES) throwHandoffError(TOO_LARGE);
    files.push({ path, content: file.bytes.toString('base64') });
  }
  return files;
}

const digestOfFile = (file: OwnedFileContent | null) => file && digestOf(file.bytes);

interface Arrival {
  path: string;
  bytes: Buffer;
  present: OwnedFileContent | null;
}

/**
 * Compares all new files with those on this computer before the first one is written. Throws if one of them has been
 * changed on this computer.
 */
async function compare(
  workspace: HandoffWorkspace,
  files: readonly ProjectSecretFile[],
  isUnchanged: (path: string, digest: string | null) => boolean,
): Promise<Arrival[]> {
  const arrivals: Arrival[] = [];
  let total = 0;
  await assertUntracked(
    workspace,
    files.map(({ path }) => path),
  );
  for (const file of files) {
    const { path, content } = file;
    const fullPath = await safePath(workspace.root, path);
    const bytes = bytesOf(file);
    total += bytes.length;
    // Encoding the bytes again shows whether `content` was valid Base64.
    const isValid =
      bytes.toString('base64') === content &&
      bytes.length <= MAX_PROJECT_SECRET_FILE_BYTES &&
      total <= MAX_PROJECT_SECRET_TOTAL_BYTES;
    if (!isValid) throwHandoffError('Invalid or oversized project secret data.');
    const localFile = await readOwnedFile(fullPath);
    const localDigest = digestOfFile(localFile);
    if (localDigest !== digestOf(bytes) && !isUnchanged(path, localDigest)) {
      throwHandoffError(
        `Project secret changed on this machine: ${path}. Reconcile it before retrying; it was not overwritten.`,
      );
    }
    arrivals.push({ path, bytes, present: localFile });
  }
  return arrivals;
}

/** Writes a private file. Throws if the existing file has changed since `compare` has read it. */
async function install(
  root: string,
  { path, bytes, present: comparedFile }: Arrival,
): Promise<void> {
  const assertSame = (version: FileVersion | undefined, refusal: string) => {
    if (version !== comparedFile?.version) throwHandoffError(refusal);
  };
  const fullPath = await safePath(root, path);
  await mkdir(dirname(fullPath), { recursive: true, mode: 0o700 });
  // Checks the path again, because a folder in it may have been replaced by a link in the meantime.
  await safePath(root, path);
  const current = await readOwnedFile(fullPath);
  if (current?.bytes.equals(bytes)) return;
  assertSame(
    current?.version,
    'A destination secret changed during installation. Retry after reconciling it.',
  );
  await writeFileAtomically(fullPath, bytes, 0o600, {
    draft: `${fullPath}.vostrel-secret-${randomUUID()}`,
    isNew: !comparedFile,
    async mayReplace() {
      await safePath(root, path);
      assertSame(
        (await readOwnedFile(fullPath))?.version,
        'A destination secret changed before replacement. It was not overwritten.',
      );
    },
  });
}

/**
 * The digests of private files before and after they are written to the project, by path. The digest of a missing file
 * is null. These digests are saved, so that an interruption can be recognized.
 */
export type UnfinishedInstallation = Record<string, (string | null)[]>;

interface SecretInstallation {
  /** The paths of the files that are expected. Any other files are refused. */
  selected: readonly string[];
  /** The digests of the files when this computer last sent or received them. */
  baseline: SecretBaseline;
  /** The files of an earlier, interrupted installation, which don't count as changes by the user. */
  interrupted?: UnfinishedInstallation;
  /**
   * Called before any file is written. Must save `installation`, so that an interrupted installation can be recognized.
   */
  beforeWriting(installation: UnfinishedInstallation): Promise<void>;
}

/**
 * Writes private files to the project. Throws if one of them has been changed on this computer, and never overwrites
 * it.
 */
export async function installProjectSecrets(
  workspace: HandoffWorkspace,
  files: readonly ProjectSecretFile[],
  { selected, baseline, interrupted = {}, beforeWriting }: SecretInstallation,
): Promise<void> {
  const paths = files.map(({ path }) => path);
  validateProjectSecretPaths(selected);
  validateProjectSecretPaths(paths);
  if (paths.length !== selected.length || !paths.every((path) => selected.includes(path))) {
    throwHandoffError(
      'Returned project secrets do not match the exact approved selection. No secrets were installed.',
    );
  }
  // Throws if the user has changed one of the files since the last transfer, because it must not be overwritten.
  const arrivals = await compare(
    workspace,
    files,
    (path, digest) =>
      digest === (baseline[path] ?? null) || interrupted[path]?.includes(digest) === true,
  );
  await preservePrivatePaths(workspace, paths);
  // Records the digest of each file before and after the write. After an interruption, a file with either digest
  // doesn't count as changed by the user.
  await beforeWriting(
    Object.fromEntries(
      arrivals.map(({ path, bytes, present }) => [path, [digestOfFile(present), digestOf(bytes)]]),
    ),
  );
  for (const arrival of arrivals) await install(workspace.root, arrival);
}
