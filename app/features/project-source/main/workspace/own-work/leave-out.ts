import { findCheckout } from '../worktrees/checkout';
import {
  type FileVersions,
  gitIn,
  listAsFound,
  readOpenVersions,
  storeOpenVersions,
} from '../worktrees/file-versions';
import { putAside } from '../worktrees/put-aside';
import { isSubmodule, putSubmoduleBack } from '../worktrees/submodule-at-commit';

const KEPT = 'Files that were left out of a chat’s work';
const isGone = (version = '') => /^0+ /.test(version);

/** Those of which the project's folder no longer has the same. */
async function listLost(worktree: string, head: string, own: FileVersions): Promise<string[]> {
  const names = [...own.keys()];
  const originals = await findCheckout(worktree, worktree)
    .then(({ repoRoot }) => readOpenVersions(repoRoot, names, { commit: head }))
    .catch((): FileVersions => new Map());
  return names.filter((name) => !isGone(own.get(name)) && originals.get(name) !== own.get(name));
}

/** What the project's folder doesn't have, and the commit in which git keeps it. */
interface LeftOut {
  names: string[];
  commit: string;
  /** The commit is in the repository of the submodule with this name. */
  isInSubmodule?: true;
}

/**
 * Removes the user's own files from a worktree, as they were found there, so that nothing of them is uncommitted: one that
 * a commit has gets back its committed text. Returns what was put aside, as nobody else has it.
 */
export async function removeOwnFiles(worktree: string, own: FileVersions): Promise<LeftOut[]> {
  const kept: LeftOut[] = [];
  for (const [name, version] of own) {
    if (!isSubmodule(version)) continue;
    const work = await putSubmoduleBack(worktree, name);
    if (work) kept.push({ names: [name], commit: work.commit, isInSubmodule: true });
  }
  const files = new Map([...own].filter(([, version]) => !isSubmodule(version)));
  const lost = files.size > 0 ? await removeFiles(worktree, files) : null;
  return lost ? [lost, ...kept] : kept;
}

async function removeFiles(worktree: string, own: FileVersions): Promise<LeftOut | null> {
  const names = [...own.keys()];
  const git = gitIn(worktree);
  const head = await git(['rev-parse', '--verify', 'HEAD']);
  const staged = await git(['write-tree']);
  const { versions, tree: files } = await storeOpenVersions(worktree, names);
  if (names.some((name) => versions.get(name) !== own.get(name))) {
    throw new Error('The chat’s files have changed meanwhile. Try again.');
  }
  const lost = await listLost(worktree, head, own);
  const keep = async () => {
    const { tree } = await storeOpenVersions(worktree, lost);
    return putAside(git, { head, files: tree, staged: `${head}^{tree}` }, KEPT);
  };
  const kept = lost.length > 0 ? await keep() : null;
  try {
    await listAsFound(git, worktree, names);
    // Git itself refuses to touch a file that somebody changes just now.
    await git(['read-tree', '-m', '-u', files, head]);
  } catch (error) {
    await git(['read-tree', '--reset', staged]).catch(() => {});
    await kept?.takeBack().catch(() => {});
    throw error;
  }
  return kept && { names: lost, commit: kept.commit };
}
