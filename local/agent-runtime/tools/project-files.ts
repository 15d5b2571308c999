import { lstat, realpath } from 'node:fs/promises';
import { basename, dirname, join, relative } from 'node:path';
import { createTemporarySuffix, writeFileAtomically } from '../../../base/node/atomic-file';
import { makeFolder } from '../../../base/node/make-folder';
import { openFileInside, resolveWritablePath, ToolRefusal } from './contained-path';
import { decodeTextFile, toUnixLineEndings } from './text-encoding';

export const MAX_FILE_BYTES = 10 * 1024 * 1024;

export async function readBytes(folder: string, path: string): Promise<Buffer> {
  const file = await openFileInside(folder, path);
  try {
    const { size } = await file.stat();
    if (size > MAX_FILE_BYTES) throw new ToolRefusal(`${path} is larger than 10 MB.`);
    return await file.readFile();
  } finally {
    await file.close();
  }
}

/** Returns a file's text as agents read it, regardless of its encoding and line endings. */
export async function readText(folder: string, path: string): Promise<string> {
  const stored = decodeTextFile(await readBytes(folder, path));
  if (!stored) throw new ToolRefusal(`${path} is not a text file.`);
  return toUnixLineEndings(stored.text);
}

/** Returns whether a file has the same content in two versions. The content is null if the file doesn't exist. */
export function isSameContent(first: Buffer | null, second: Buffer | null): boolean {
  return first && second ? first.equals(second) : first === second;
}

/** Returns the content that a write would replace, or null if the file is new. */
export async function readContentToBeReplaced(
  folder: string,
  path: string,
): Promise<Buffer | null> {
  const resolvedPath = await resolveWritablePath(folder, path);
  const existing = await lstat(resolvedPath).catch(() => null);
  return existing && (await readBytes(folder, path));
}

/**
 * Replaces a file atomically, so that a crash or a full disk can't damage it. Fails if the file's content is no longer
 * `expectedContent`. Returns the file's path in the project.
 */
export async function writeProjectFile(
  folder: string,
  path: string,
  expectedContent: Buffer | null,
  content: string | Buffer,
): Promise<string> {
  const resolvedPath = await resolveWritablePath(folder, path);
  await makeFolder(dirname(resolvedPath));
  const existing = await lstat(resolvedPath).catch(() => null);
  const mode = existing ? existing.mode & 0o7777 : 0o666 & ~process.umask();
  // The name begins with a dot, so that programs that watch the project ignore the file.
  const draft = join(dirname(resolvedPath), `.${basename(resolvedPath)}${createTemporarySuffix()}`);
  const mayReplace = async () => {
    const currentContent = await readContentToBeReplaced(folder, path);
    if (isSameContent(currentContent, expectedContent)) return;
    throw new ToolRefusal(
      `Somebody else has just changed ${path}. Nothing was written. Read the file again.`,
    );
  };
  await writeFileAtomically(resolvedPath, content, mode, { draft, mayReplace });
  return relative(await realpath(folder), resolvedPath);
}
