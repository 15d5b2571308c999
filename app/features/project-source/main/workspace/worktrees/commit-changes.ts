import { type PausableWork, runWithoutBlocking } from '../../../../../../base/common/pausable-work';
import { runGitListCommand } from '../../../../../../base/node/git';
import { readablePath } from '../checkpoints/checkpoint-git';
import { RAW_LIST } from './file-versions';

/** A file that a commit has changed. */
export interface Change {
  commit: string;
  name: string;
  /** The new mode and content ID of the file, separated by a space. */
  version: string;
  content: string;
  isNew: boolean;
}

/**
 * Arguments that list the files that commits have changed. For a merge, git lists only files that differ from all
 * parents. These can contain uncommitted changes that were added when the merge was finished.
 */
const LIST = ['diff-tree', '--stdin', '-r', '-c', '--root', ...RAW_LIST, '--format=%H'];

function* parseChanges(fields: readonly string[]): PausableWork<Change[]> {
  const changes: Change[] = [];
  let commit = '';
  for (let place = 0; place < fields.length; place += 1) {
    yield;
    // Removes the line break between a commit's ID and its first change.
    const field = (fields[place] ?? '').trimStart();
    if (!field.startsWith(':')) {
      commit = field;
      continue;
    }
    // The field starts with a colon for each parent, followed by the modes and then the content IDs of all versions. In
    // both groups, the commit's own version comes last.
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
 * Lists the files that the commits have changed. Skips commits that no longer exist. `names` and `contents` restrict
 * the list to these files or content IDs.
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
  return runWithoutBlocking(
    parseChanges(await runGitListCommand(list, worktree, { input, encoding: 'latin1' })),
  );
}
