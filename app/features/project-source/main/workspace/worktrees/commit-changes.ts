import { type PausableWork, runWithPauses } from '../../../../../../base/common/pausable-work';
import { listWithGit } from '../../../../../../base/node/git';
import { readablePath } from '../checkpoints/checkpoint-git';
import { RAW_LIST } from './file-versions';

/** A change that a commit has made to a file. */
export interface Change {
  commit: string;
  name: string;
  /** The file's mode and content ID, in the same form as for carried changes. */
  version: string;
  content: string;
  isNew: boolean;
}

/**
 * Lists the changes of commits. For a merge, these are the files that differ from all parents, because unrelated
 * uncommitted changes can be added when a merge is finished.
 */
const LIST = ['diff-tree', '--stdin', '-r', '-c', '--root', ...RAW_LIST, '--format=%H'];

function* parseChanges(fields: readonly string[]): PausableWork<Change[]> {
  const changes: Change[] = [];
  let commit = '';
  for (let place = 0; place < fields.length; place += 1) {
    yield;
    // The first change of a commit is separated from the commit's ID by a line break.
    const field = (fields[place] ?? '').trimStart();
    if (!field.startsWith(':')) {
      commit = field;
      continue;
    }
    // Each parent has a colon, a mode and a content ID, which come before those of the commit itself.
    const parents = field.lastIndexOf(':') + 1;
    const parts = field.split(' ');
    const content = parts[2 * parents + 1] ?? '';
    place += 1;
    changes.push({
      commit,
      name: fields[place] ?? '',
      version: `${parts[parents]} ${content}`,
      content,
      isNew: /^A+$/.test(parts.at(-1) ?? ''),
    });
  }
  return changes;
}

/**
 * Lists the changes of those commits that git still has. If `names` or `contents` are given, only these files or
 * contents are included.
 */
export async function listChanges(
  worktree: string,
  commits: readonly string[],
  { names = [], contents = [] }: { names?: readonly string[]; contents?: readonly string[] } = {},
): Promise<Change[]> {
  if (commits.length === 0) return [];
  const filters = contents.map((content) => `--find-object=${content}`);
  const list = ['--literal-pathspecs', ...LIST, ...filters, '--', ...names.map(readablePath)];
  const input = `${commits.join('\n')}\n`;
  return runWithPauses(
    parseChanges(await listWithGit(list, worktree, { input, encoding: 'latin1' })),
  );
}
