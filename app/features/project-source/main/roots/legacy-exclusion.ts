import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { resolve } from 'node:path';
import { NO_FOLLOW_FLAGS } from '../../../../../base/node/file-identity';
import { runGitCommand } from '../../../../../base/node/git';
import { overwriteOpenedFile } from '../files/overwrite-file';

const LEGACY_LINE = '/.vostrel/';

/**
 * Removes the line that earlier versions have added to a project's local exclude file. Returns true if the line is gone
 * or was never there.
 */
export async function removeLegacyVostrelWorkspaceExclusion(projectPath: string): Promise<boolean> {
  const { code, stdout } = await runGitCommand(
    ['rev-parse', '--git-path', 'info/exclude'],
    projectPath,
  );
  const excludeFile = stdout.trim();
  if (code !== 0 || !excludeFile) return false;
  try {
    const handle = await open(
      resolve(projectPath, excludeFile),
      constants.O_RDWR | NO_FOLLOW_FLAGS,
    );
    try {
      // The file may be in any encoding. Reading and writing it as Latin-1 keeps every byte.
      const lines = (await handle.readFile('latin1')).split('\n');
      const remainingLines = lines.filter((line) => line.trim() !== LEGACY_LINE);
      if (remainingLines.length < lines.length) {
        await overwriteOpenedFile({ handle }, Buffer.from(remainingLines.join('\n'), 'latin1'));
      }
    } finally {
      await handle.close();
    }
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT';
  }
}
