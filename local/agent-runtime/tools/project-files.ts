import { lstat, realpath } from 'node:fs/promises';
import { basename, dirname, join, relative } from 'node:path';
import { createTemporarySuffix, writeFileAtomically } from '../../../base/node/atomic-file';
import { makeFolder } from '../../../base/node/make-folder';
import { openFileInside, resolveWritablePath, ToolRefusal } from './contained-path';
import { decodeStoredText, toUnixLineEndings } from './text-encoding';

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

/** The text as agents read it, whatever its encoding and line ends are on the disk. */
export async function readText(folder: string, path: string): Promise<string> {
  const stored = decodeStoredText(await readBytes(folder, path));
  if (!stored) throw new ToolRefusal(`${path} is not a text file.`);
  return toUnixLineEndings(stored.text);
}

/** What a write would replace: null when the file is new. */
export async function readExistingContent(folder: string, path: string): Promise<Buffer | null> {
  const place = await resolveWritablePath(folder, path);
  const existing = await lstat(place).catch(() => null);
  return existing && (await readBytes(folder, path));
}

/**
 * Replaces the file as a whole, so that a full disk or a crash leaves the old content, and only while
 * `before` stands there. Answers with the file's path in the project.
 */
export async function writeProjectFile(
  folder: string,
  path: string,
  before: Buffer | null,
  content: string | Buffer,
): Promise<string> {
  const place = await resolveWritablePath(folder, path);
  await makeFolder(dirname(place));
  const existing = await lstat(place).catch(() => null);
  const mode = existing ? existing.mode & 0o7777 : 0o666 & ~process.umask();
  // Hidden from programs that watch the project.
  const draft = join(dirname(place), `.${basename(place)}${createTemporarySuffix()}`);
  const mayReplace = async () => {
    const now = await readExistingContent(folder, path);
    if (before === null ? now === null : now?.equals(before)) return;
    throw new ToolRefusal(`Somebody else has just changed ${path}. Nothing was written. Read it.`);
  };
  await writeFileAtomically(place, content, mode, { draft, mayReplace });
  return relative(await realpath(folder), place);
}
