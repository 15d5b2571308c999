import { appendFile, mkdir } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import {
  type GitRunOptions,
  ignoreRuleFor,
  listWithGit,
  runGit,
} from '../../../../../base/node/git';

const ENVIRONMENT_FILE = /(^|\/)\.env(?:\.(?!example$|sample$|template$)[^/]*)?$/i;

/** Keeps new files with the user's secrets out of the next commit, and out of the list of changes. */
export async function leaveOutSecrets(root: string, run: GitRunOptions = {}): Promise<void> {
  const list = ['ls-files', '--others', '--exclude-standard', '-z'];
  const secrets = (await listWithGit(list, root, run)).filter((path) =>
    ENVIRONMENT_FILE.test(path),
  );
  if (secrets.length === 0) return;
  const path = resolve(root, await runGit(['rev-parse', '--git-path', 'info/exclude'], root, run));
  await mkdir(dirname(path), { recursive: true });
  await appendFile(path, `\n${secrets.map(ignoreRuleFor).join('\n')}\n`);
}
