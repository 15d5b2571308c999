/*
 * Chooses the wording by what reverting does to the file: an untracked one is deleted, and any
 * other loses its uncommitted changes, with the number of lines where that is known.
 */
import { formatCount } from '../../kit/format-count';
import type { WorkingTreeDiffFile } from './working-tree-diff';
import type { DiffSourceMode } from './working-tree-loader';

/** Creates the question that the user is asked before a file is reverted. Returns null if nothing would be lost. */
export function createRevertConfirmation(
  { displayPath, status, isBinary, additions, deletions }: WorkingTreeDiffFile,
  mode: DiffSourceMode,
) {
  if (mode === 'staged' || status === 'deleted') return null;
  if (status === 'untracked') {
    return {
      title: `Delete ${displayPath}?`,
      description: 'This file was never committed, so it can’t be restored.',
      confirmLabel: 'Delete file',
    };
  }
  const lines = [
    additions > 0 && formatCount(additions, 'added line'),
    deletions > 0 && formatCount(deletions, 'removed line'),
  ];
  // A count of 0 leaves `false` in the list, which is filtered out. If nothing remains, the
  // parentheses are left out too.
  const lineCounts = isBinary ? '' : lines.filter(Boolean).join(' and ');
  const details = lineCounts && ` (${lineCounts})`;
  return {
    title: `Revert ${displayPath}?`,
    description: `This permanently discards the file’s uncommitted changes${details}.`,
    confirmLabel: 'Revert file',
  };
}
