import { randomUUID } from 'node:crypto';
import { lstat, mkdir, open, readdir, realpath, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { KeyedQueue } from '../../../base/common/keyed-queue';
import { type PausableWork, runWithoutBlockingEventLoop } from '../../../base/common/pausable-work';

interface Output {
  stdout: string;
  stderr: string;
}

const BUDGET_BYTES = 50 * 1024 * 1024;
const PIECE_LENGTH = 1024;
const SAVED = /^[0-9a-f-]{36}\.json$/;

function* partsOf(text: string): Generator<string> {
  let start = 0;
  while (start < text.length) {
    let end = start + PIECE_LENGTH;
    // Keeps both halves of a surrogate pair in the same part, because half a pair is an invalid character.
    const endsWithHalf = /[\uD800-\uDBFF]/.test(text.charAt(end - 1));
    if (endsWithHalf) end--;
    yield text.slice(start, end);
    start = end;
  }
}

/**
 * Returns the output as JSON with short lines, because agents read files line by line and don't see the end of long
 * lines.
 */
function* contentOf({ stdout, stderr }: Output): PausableWork<Buffer> {
  const stdoutLines = yield* linesOf(stdout);
  const stderrLines = yield* linesOf(stderr);
  return Buffer.from(`{\n  "stdout": [${stdoutLines}\n  ],\n  "stderr": [${stderrLines}\n  ]\n}\n`);
}

function* linesOf(text: string): PausableWork<string> {
  const lines: string[] = [];
  for (const piece of partsOf(text)) {
    lines.push(`\n    ${JSON.stringify(piece)}`);
    yield;
  }
  return lines.join(',');
}

async function ownFolder(parent: string, name: string): Promise<string> {
  const folder = join(parent, name);
  await mkdir(folder, { mode: 0o700 }).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EEXIST') throw error;
  });
  const isOwn = (await lstat(folder)).isDirectory() && (await realpath(folder)) === folder;
  if (!isOwn) throw new Error('Unsafe output directory');
  return folder;
}

/** Deletes the oldest files if a new one would exceed the size limit of the folder. */
async function makeRoom(folder: string, bytes: number): Promise<void> {
  const names = (await readdir(folder)).filter((name) => SAVED.test(name));
  const files = await Promise.all(
    names.map(async (name) => {
      const path = join(folder, name);
      return { path, status: await lstat(path) };
    }),
  );
  let total = files.reduce((sum, { status }) => sum + status.size, bytes);
  files.sort((a, b) => a.status.mtimeMs - b.status.mtimeMs);
  for (const { path, status } of files) {
    if (total <= BUDGET_BYTES) return;
    if (!status.isFile()) continue;
    await rm(path, { force: true });
    total -= status.size;
  }
}

/** Saves output that is too long for a response. The files are in the chat's folder, where git ignores them. */
export class SavedOutputs {
  private readonly turns = new KeyedQueue();

  /**
   * Saves the output, and returns the path and size of the file. `workspace` must be a real path, without symbolic
   * links.
   */
  save = (workspace: string, output: Output): Promise<{ path: string; size: number }> =>
    this.turns.run('', async () => {
      const parent = await ownFolder(workspace, '.vostrel_tmp');
      const folder = await ownFolder(parent, 'repository-output');
      await writeFile(join(folder, '.gitignore'), '*\n', { flag: 'wx' }).catch(() => {});
      const content = await runWithoutBlockingEventLoop(contentOf(output));
      await makeRoom(folder, content.length);
      const path = join(folder, `${randomUUID()}.json`);
      const file = await open(path, 'wx', 0o600);
      try {
        await file.writeFile(content);
      } catch (error) {
        await rm(path, { force: true });
        throw error;
      } finally {
        await file.close();
      }
      return { path, size: content.length };
    });
}
