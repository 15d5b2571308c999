import { constants } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { type FileIdentity, sameFileIdentity } from '../../../../../base/node/file-identity';
import { type RunOptions, type RunResult, runProgram } from '../../../../../base/node/run-program';

type Command = readonly [program: string, ...parameters: string[]];

const OTHER_FOLDER: RunResult = {
  code: 86,
  stdout: Buffer.alloc(0),
  stderr: 'Project directory identity mismatch\n',
  failure: null,
  reason: null,
};

/**
 * Runs a program in a folder that this process keeps open. The program runs there even if the path now leads to another
 * folder.
 */
async function runInOpenFolder(
  folder: string,
  identity: FileIdentity,
  [program, ...parameters]: Command,
  options: RunOptions,
): Promise<RunResult> {
  const handle = await open(folder, constants.O_RDONLY | constants.O_DIRECTORY).catch(() => null);
  if (!handle) return OTHER_FOLDER;
  try {
    if (!sameFileIdentity(await handle.stat(), identity)) return OTHER_FOLDER;
    return await runProgram(program, parameters, {
      ...options,
      cwd: `/proc/${process.pid}/fd/${handle.fd}`,
    });
  } finally {
    await handle.close();
  }
}

/** Prints the device and inode numbers of the current folder, with the `stat` command of GNU or macOS. */
const IDENTITY_OF_FOLDER = `stat -Lc '%d %i' . 2>/dev/null || stat -Lf '%d %i' .`;

const CHECK_AND_RUN = `if [ "$(${IDENTITY_OF_FOLDER})" != "$0" ]; then
  echo 'Project directory identity mismatch' >&2
  exit 86
fi
exec "$@"`;

/**
 * Returns the folder's device and inode numbers as text. On Windows and network drives, they may be too large for a
 * JavaScript number.
 */
async function formatIdentity(folder: string, identity: FileIdentity): Promise<string> {
  const { dev, ino } = await stat(folder, { bigint: true }).catch(() => identity);
  const isSame = sameFileIdentity({ dev: Number(dev), ino: Number(ino) }, identity);
  return isSame ? `${dev} ${ino}` : `${identity.dev} ${identity.ino}`;
}

/**
 * Starts the program through a shell that first verifies its working directory, so that a folder swapped in at the same
 * path is never used.
 */
const checkAndRun = async (
  folder: string,
  identity: FileIdentity,
  command: Command,
  options: RunOptions,
): Promise<RunResult> =>
  runProgram('/bin/sh', ['-c', CHECK_AND_RUN, await formatIdentity(folder, identity), ...command], {
    ...options,
    cwd: folder,
  });

/**
 * Runs a program in exactly the folder that was authorized. If the path now leads to another folder, the program isn't
 * started, and the exit code is 86.
 */
export const runInVerifiedFolder = process.platform === 'linux' ? runInOpenFolder : checkAndRun;
