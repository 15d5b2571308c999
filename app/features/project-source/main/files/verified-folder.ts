import { stat } from 'node:fs/promises';
import { type FileIdentity, sameFileIdentity } from '../../../../../base/node/file-identity';
import { type RunOptions, type RunResult, runProgram } from '../../../../../base/node/run-program';

/** GNU's `stat`, or that of macOS. */
const IDENTITY_OF_FOLDER = `stat -Lc '%d %i' . 2>/dev/null || stat -Lf '%d %i' .`;

const CHECK_AND_RUN = `if [ "$(${IDENTITY_OF_FOLDER})" != "$0" ]; then
  echo 'Project directory identity mismatch' >&2
  exit 86
fi
exec "$@"`;

/** The numbers of files on Windows and network drives may be too large for anything but text. */
async function writeOut(folder: string, identity: FileIdentity): Promise<string> {
  const { dev, ino } = await stat(folder, { bigint: true }).catch(() => identity);
  const isSame = sameFileIdentity({ dev: Number(dev), ino: Number(ino) }, identity);
  return isSame ? `${dev} ${ino}` : `${identity.dev} ${identity.ino}`;
}

/**
 * Runs a program in exactly the folder that was authorised. The check is made from within, by the
 * process whose folder is already set: what takes the place of the path later changes nothing.
 */
export const runInVerifiedFolder = async (
  folder: string,
  identity: FileIdentity,
  [program, ...parameters]: readonly [program: string, ...parameters: string[]],
  options: RunOptions,
): Promise<RunResult> =>
  runProgram(
    '/bin/sh',
    ['-c', CHECK_AND_RUN, await writeOut(folder, identity), program, ...parameters],
    { ...options, cwd: folder },
  );
