/*
 * Collects the ignored files that a project needs on another computer, and stops the move with an
 * error if something can't be transferred as an ordinary file. Git lists the ignored paths, which
 * are then walked recursively, filtered by the transfer policy and the rules for generated output,
 * and checked against limits. The contents are read in a second step and checked for databases
 * again. After the code has been pushed, the whole collection is repeated and compared with what
 * was sent.
 */
import type { Stats } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import {
  dataDirectory,
  generatedDirectory,
  generatedFile,
} from '../../../../../base/node/project/generated-output';
import { readFirstBytes } from '../../../../../base/node/read-first-bytes';
import { throwHandoffError } from '../source/handoff-error';
import type { HandoffWorkspace } from '../source/workspace';
import {
  isOwnedByUser,
  MAX_PROJECT_SECRET_FILE_BYTES,
  readFileAndAssertUnchanged,
} from './owned-file';
import {
  MAX_PROJECT_SECRET_TOTAL_BYTES,
  type ProjectSecretFile,
  readProjectSecrets,
  secretBaseline,
  TOO_LARGE,
} from './private-inventory';
import { isWithinFileCountLimit, TOO_MANY_FILES, walkPath } from './safe-path';
import { policyExcludes, readPolicy } from './transfer-policy';

/**
 * Counts visited files and folders, including generated files that aren't transferred. Excluded
 * paths and generated folders don't count.
 */
const MOST_ENTRIES = 10_000;
const SQLITE_HEADER = Buffer.from('SQLite format 3\0');

const refuseDatabase = (path: string): never =>
  throwHandoffError(
    `Project database requires a consistent data migration: ${path}. The cloud move was stopped.`,
  );

async function hasSQLiteHeader(path: string): Promise<boolean> {
  const cannotOpen =
    'Cannot safely inspect an ignored project file for database content. Retry after file activity finishes.';
  const hasChanged =
    'An ignored project file changed while checking for database content. Retry after file activity finishes.';
  // Anything but a regular file yields an empty buffer, which can't equal the header. The same
  // goes for files shorter than its 16 bytes.
  const read = await readFileAndAssertUnchanged(
    path,
    { cannotOpen, hasChanged },
    async (file, status) =>
      status.isFile() ? readFirstBytes(file, SQLITE_HEADER.length) : Buffer.alloc(0),
  );
  return read ? read.value.equals(SQLITE_HEADER) : throwHandoffError(cannotOpen);
}

/** Git options that list ignored paths. A folder that is ignored completely is listed as a single path. */
const IGNORED = ['--others', '--ignored', '--exclude-standard', '--directory'];

/**
 * Returns the ignored files that the project needs on another computer. Throws if one of them can't be transferred as
 * an ordinary file, so that nothing is left behind unnoticed.
 */
async function discoverProjectSecretPaths(workspace: HandoffWorkspace): Promise<string[]> {
  const { root } = workspace;
  const policy = await readPolicy(workspace);
  const secretPaths = new Set<string>();
  let visited = 0;
  let total = 0;

  async function assertOwn(path: string): Promise<void> {
    // Covers the entries that `walkPath` yields for the path, so that a link among them can't
    // redirect the transfer to a place outside the project.
    for await (const { status } of walkPath(root, path)) {
      if (status.isSymbolicLink() || !isOwnedByUser(status)) {
        throwHandoffError(
          `Cannot automatically transfer a linked or foreign-owned project path: ${path}.`,
        );
      }
    }
  }

  async function take(path: string, { size }: Stats): Promise<void> {
    // Must come before the check for generated files. Otherwise a database with the name of a
    // generated file would be left out silently instead of stopping the move.
    if (await hasSQLiteHeader(join(root, path))) refuseDatabase(path);
    if (generatedFile(path)) return;
    if (size > MAX_PROJECT_SECRET_FILE_BYTES) {
      throwHandoffError('Each project secret must be at most 256 KiB.');
    }
    // Git's entries may lead to the same path twice, and its size must count only once.
    if (!secretPaths.has(path)) total += size;
    secretPaths.add(path);
    if (!isWithinFileCountLimit([...secretPaths])) throwHandoffError(TOO_MANY_FILES);
    if (total > MAX_PROJECT_SECRET_TOTAL_BYTES) throwHandoffError(TOO_LARGE);
  }

  async function visit(path: string): Promise<void> {
    const isExcluded = policyExcludes(path, policy);
    // `lstat` reports a link itself rather than its target, which lets `assertOwn` refuse it. A
    // path that has vanished since Git listed it is tolerated only if it would have been skipped
    // anyway.
    const status = await lstat(join(root, path)).catch((error: NodeJS.ErrnoException) => {
      const isDisposable = isExcluded || generatedDirectory(path, true) || generatedFile(path);
      if (error.code === 'ENOENT' && isDisposable) return null;
      throw error;
    });
    // Skipping happens before counting and descending, so a huge excluded folder doesn't use up
    // the entry limit.
    if (!status || isExcluded || generatedDirectory(path, status.isDirectory())) return;
    visited += 1;
    if (visited > MOST_ENTRIES) {
      throwHandoffError(
        'Too many ignored project files to inspect safely. Declare disposable output in vostrel-handoff.json before retrying.',
      );
    }
    if (dataDirectory(path.split('/'))) {
      throwHandoffError(
        `Ignored project data needs a separate data migration: ${path}. The cloud move was stopped; no files were silently omitted.`,
      );
    }
    // Has to precede `readdir`, which would follow a linked folder.
    await assertOwn(path);
    if (status.isDirectory()) {
      for (const name of await readdir(join(root, path))) await visit(`${path}/${name}`);
    } else if (status.isFile()) {
      await take(path, status);
    } else {
      throwHandoffError(
        `Cannot transfer a special project file: ${path}. Stop the process using it before moving.`,
      );
    }
  }

  const entries = await workspace.list('ls-files', ...IGNORED, '--no-empty-directory', '-z');
  // Git marks folders with a trailing slash. Removing it turns `cache/` into `cache`, so that
  // children become `cache/a` and not `cache//a`.
  for (const entry of entries) await visit(entry.replace(/\/$/, ''));
  // Paths that the policy includes explicitly don't pass through `visit`, so its checks and limits
  // don't apply to them here. Sorting keeps the order independent of how the paths were found.
  return [...new Set([...secretPaths, ...policy.include])].sort();
}

export async function collectProjectSecrets(
  workspace: HandoffWorkspace,
): Promise<ProjectSecretFile[]> {
  const files = await readProjectSecrets(workspace, await discoverProjectSecretPaths(workspace));
  // Repeats the database check on the content that was actually read. This also covers the
  // policy's included paths and files that changed after discovery.
  for (const { path, content } of files) {
    const start = Buffer.from(content, 'base64').subarray(0, SQLITE_HEADER.length);
    if (start.equals(SQLITE_HEADER)) refuseDatabase(path);
  }
  return files;
}

/** Throws if the user has edited one of the private files while the code was being pushed. */
export async function assertProjectSecretsUnchanged(
  workspace: HandoffWorkspace,
  sent: readonly ProjectSecretFile[],
): Promise<void> {
  // Discovery runs again too, so ignored files that were added since then are taken into account.
  // It can also throw its own errors, for example if a database has appeared.
  const current = secretBaseline(await collectProjectSecrets(workspace));
  if (JSON.stringify(current) !== JSON.stringify(secretBaseline(sent))) {
    throwHandoffError(
      'Project configuration changed while saving to GitHub. Retry after editing finishes; cloud execution has not started.',
    );
  }
}
