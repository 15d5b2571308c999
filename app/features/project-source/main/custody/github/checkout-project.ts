import { canonicalPathIdentity, isSameFolder } from '../../../../../../base/node/canonical-path';
import { runGitCommand } from '../../../../../../base/node/git';

/** A project as the cloud service lists it; its path is this computer's folder. */
export interface CloudProject {
  id: string;
  path: string | null;
  repository_full_name?: string | null;
}

export interface Checkout {
  /** Without links; the same for every way to write it. */
  root: string;
  /** Which all worktrees of a repository share; empty outside of one. */
  commonFolder: string;
}

const answerOf = async (folder: string, ...args: string[]) => {
  const { code, stdout } = await runGitCommand(args, folder);
  return code === 0 ? stdout.trim() : '';
};

export async function describeCheckout(folder: string): Promise<Checkout> {
  const [root, commonFolder] = await Promise.all([
    answerOf(folder, 'rev-parse', '--show-toplevel'),
    answerOf(folder, 'rev-parse', '--path-format=absolute', '--git-common-dir'),
  ]);
  return { root: canonicalPathIdentity(root || folder).identityPath, commonFolder };
}

async function listWorktrees(root: string): Promise<string[]> {
  const { code, stdout, stderr } = await runGitCommand(
    ['worktree', 'list', '--porcelain', '-z'],
    root,
  );
  if (code !== 0) throw new Error(stderr.trim() || 'Git could not list the worktrees.');
  const start = 'worktree ';
  return stdout
    .split('\0')
    .filter((line) => line.startsWith(start))
    .map((line) => line.slice(start.length));
}

/** Also for a worktree of the project's folder. */
export async function findCheckoutProject(
  { root, commonFolder }: Checkout,
  projects: readonly CloudProject[],
): Promise<CloudProject | null> {
  const isAt = (folder: string) => (project: CloudProject) =>
    typeof project.path === 'string' && isSameFolder(project.path, folder);
  const own = projects.find(isAt(root));
  if (own || !commonFolder) return own ?? null;
  const worktrees = await listWorktrees(root);
  return projects.find((project) => worktrees.some((folder) => isAt(folder)(project))) ?? null;
}
