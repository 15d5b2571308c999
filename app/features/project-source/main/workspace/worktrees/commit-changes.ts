import {
  type PausableWork,
  runWithoutBlockingEventLoop,
} from '../../../../../../base/common/pausable-work';
import { runGitAndSplitOutputAtNul } from '../../../../../../base/node/git';
import { RAW_LIST } from './file-versions';

export interface CommitChange {
  commit: string;
  name: string;
  /** The new mode and object ID of the file, separated by a space. */
  version: string;
  isNew: boolean;
}

/**
 * Arguments with which git lists the files that commits have changed. For a merge, it lists only files that differ from
 * all parents, such as files that were edited to resolve a conflict.
 */
const LIST = ['diff-tree', '--stdin', '-r', '-c', '--root', ...RAW_LIST, '--format=%H'];

/**
 * Parses a changed file in git's raw diff format, such as `:100644 100644 OLD-ID NEW-ID M`. For a merge, it contains a
 * mode and an ID for each parent.
 */
function parseChange(description: string): Omit<CommitChange, 'commit' | 'name'> {
  const parentCount = description.lastIndexOf(':') + 1;
  const versionCount = parentCount + 1;
  const parts = description.split(' ');
  const mode = parts[versionCount - 1];
  const content = parts[2 * versionCount - 1];
  const kinds = parts.at(-1) ?? '';
  return { version: `${mode} ${content}`, isNew: /^A+$/.test(kinds) };
}

function* parseChanges(fields: readonly string[]): PausableWork<CommitChange[]> {
  const changes: CommitChange[] = [];
  let commit = '';
  let description = '';
  for (const field of fields) {
    yield;
    if (description) {
      changes.push({ commit, name: field, ...parseChange(description) });
      description = '';
      continue;
    }
    // Git prints a line break between a commit's ID and its first change. Remove it.
    const text = field.trimStart();
    if (text.startsWith(':')) description = text;
    else commit = text;
  }
  return changes;
}

/** Lists the files that the commits have changed. Skips commits that no longer exist. */
export async function listCommitChanges(
  worktree: string,
  commits: readonly string[],
): Promise<CommitChange[]> {
  if (commits.length === 0) return [];
  const input = `${commits.join('\n')}\n`;
  const fields = await runGitAndSplitOutputAtNul(LIST, worktree, { input, encoding: 'latin1' });
  return runWithoutBlockingEventLoop(parseChanges(fields));
}
