import { isUtf8 } from 'node:buffer';
import { join } from 'node:path';
import { withAllowedProjectFile } from '../../files/allowed-file';
import { readAllowedProjectSymlink } from '../../files/allowed-symlink';
import { quoteGitDiffPath } from '../../publishing/git-diff-path';
import type { AllowedProject } from './allowed-git';

const UNTRACKED_INLINE_LIMIT_BYTES = 1024 * 1024;
const BYTES_SEARCHED_FOR_NUL = 8000;

type Mode = '100644' | '100755' | '120000';

const header = (path: string, mode: Mode) => {
  const oldName = quoteGitDiffPath(`a/${path}`);
  const newName = quoteGitDiffPath(`b/${path}`);
  return [`diff --git ${oldName} ${newName}`, `new file mode ${mode}`];
};

const withLineEnds = (lines: readonly string[]) => lines.map((line) => `${line}\n`).join('');

function binaryDiff(path: string, mode: Mode): string {
  const name = quoteGitDiffPath(`b/${path}`);
  return withLineEnds([...header(path, mode), `Binary files /dev/null and ${name} differ`]);
}

function textDiff(path: string, mode: Mode, content: string): string {
  const names = ['--- /dev/null', `+++ ${quoteGitDiffPath(`b/${path}`)}`];
  if (!content) return withLineEnds([...header(path, mode), ...names]);
  const lines = content.split('\n');
  const endsWithLineBreak = lines.at(-1) === '';
  if (endsWithLineBreak) lines.pop();
  return withLineEnds([
    ...header(path, mode),
    ...names,
    `@@ -0,0 +1,${lines.length} @@`,
    ...lines.map((line) => `+${line}`),
    ...(endsWithLineBreak ? [] : ['\\ No newline at end of file']),
  ]);
}

/** Returns a diff that only says that there is a new file, without its content. */
export const createDiffHeaderForNewFile = (path: string): string =>
  withLineEnds(header(path, '100644'));

/** Returns the diff that git would show after adding the file, or an empty string if the file can't be read. */
export async function synthesiseUntrackedDiff(
  { topLevel, trustedRoots }: AllowedProject,
  path: string,
): Promise<string> {
  const filePath = join(topLevel, path);
  const link = await readAllowedProjectSymlink(filePath, trustedRoots).catch(() => null);
  if (link) {
    return isUtf8(link.target)
      ? textDiff(path, '120000', link.target.toString())
      : binaryDiff(path, '120000');
  }
  return withAllowedProjectFile(filePath, trustedRoots, {}, async (file) => {
    const mode = file.stat.mode & 0o111 ? '100755' : '100644';
    if (file.stat.size > UNTRACKED_INLINE_LIMIT_BYTES) return binaryDiff(path, mode);
    // If the file is being appended to, such as a log, the diff may miss the newest lines. The file watcher then
    // triggers an update.
    const content = await file.handle.readFile();
    const isBinary = content.subarray(0, BYTES_SEARCHED_FOR_NUL).includes(0);
    return isBinary ? binaryDiff(path, mode) : textDiff(path, mode, content.toString());
  }).catch(() => '');
}
