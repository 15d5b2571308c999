import { type PausableWork, runWithPauses } from '../../../../../../base/common/pausable-work';
import { listWithGit } from '../../../../../../base/node/git';
import { readablePath } from '../checkpoints/checkpoint-git';
import { RAW_LIST } from './file-versions';

/** What a commit has made of a file. */
export interface Change {
  commit: string;
  name: string;
  /** As a carried one is noted. */
  version: string;
  content: string;
  isNew: boolean;
}

/** Of a merge what none of its parents has: whoever ends one can add all that lies open. */
const LIST = ['diff-tree', '--stdin', '-r', '-c', '--root', ...RAW_LIST, '--format=%H'];

function* changesInPieces(fields: readonly string[]): PausableWork<Change[]> {
  const changes: Change[] = [];
  let commit = '';
  for (let place = 0; place < fields.length; place += 1) {
    yield;
    // The first one follows its commit on a line of its own.
    const field = (fields[place] ?? '').trimStart();
    if (!field.startsWith(':')) {
      commit = field;
      continue;
    }
    // A colon, a mode and a content for each parent, before those of the commit.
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

/** Of those of the commits that git still has; only of these files, or with these contents, where any are named. */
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
    changesInPieces(await listWithGit(list, worktree, { input, encoding: 'latin1' })),
  );
}
