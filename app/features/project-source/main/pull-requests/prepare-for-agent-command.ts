import { isRecord } from '../../../../../base/common/is-record';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { type ManagedCheckout, readVostrelGitCheckout } from '../custody/managed-checkout';
import { findPullRequestHost } from '../custody/pull-request-host';
import { pushBaseBranch } from '../custody/push-base-branch';
import { connectToVostrelGit } from '../publishing/connect-to-vostrel-git';
import type { ManagedGitConnection } from '../publishing/managed-remote';
import { readCheckedOutBranch } from '../workspace/branch-names';
import { detectDefaultBranch } from '../workspace/default-branch';

interface ReadyForAgentServices {
  /** Returns the ID of the checkout's project, or null if the checkout belongs to no project. */
  projectId: (checkout: string) => Promise<string | null>;
  connect: (projectId: string, checkout: string) => Promise<ManagedGitConnection>;
}

const wordsOf = (args: unknown): string[] =>
  isRecord(args) && Array.isArray(args.argv) ? args.argv.map(String) : [];

/** Returns the base branch that a `gh pr create` command names, or null. */
function findBaseOption(argv: readonly string[]): string | null {
  const optionIndex = argv.findIndex((word) => word === '--base' || word === '-B');
  const nextWord = optionIndex >= 0 ? argv[optionIndex + 1] : undefined;
  if (nextWord) return nextWord;
  const joinedOption = argv.find((word) => word.startsWith('--base='));
  return joinedOption?.slice('--base='.length) || null;
}

/** Connects a checkout to Vostrel Git. Returns null for a folder that belongs to no project. */
async function connectProject(
  checkout: string,
  { projectId, connect }: ReadyForAgentServices,
): Promise<{ managed: ManagedCheckout | null; projectFolder: string } | null> {
  const id = await projectId(checkout);
  if (!id) return null;
  const connection = await connect(id, checkout);
  const { projectFolder } = await connectToVostrelGit(checkout, connection);
  return { managed: await readVostrelGitCheckout(checkout), projectFolder };
}

/**
 * Prepares a checkout for an agent's command that uses Vostrel Git. If the project isn't stored there yet, stores it.
 * Also pushes the user's commits on the base branch, so that they don't appear in the agent's pull request.
 * `ghCommandLine` is the command line of `gh`, or empty for git.
 */
export async function pushProjectToVostrelGitIfNeeded(
  checkout: string,
  ghCommandLine: unknown,
  services: ReadyForAgentServices,
): Promise<void> {
  try {
    const host = await findPullRequestHost(checkout);
    if (host !== 'vostrel') return;
    const argv = wordsOf(ghCommandLine);
    const managed = await readVostrelGitCheckout(checkout);
    const isCreation = argv[0] === 'pr' && argv[1] === 'create';
    // Of the `gh` commands, only `gh pr create` needs preparation, because it needs the base branch on Vostrel Git.
    if (ghCommandLine && !isCreation) return;
    // Git commands need no preparation if the project is already stored on Vostrel Git.
    if (!ghCommandLine && managed) return;

    const project = managed
      ? { managed, projectFolder: checkout }
      : await connectProject(checkout, services);
    if (!project) return;
    const base =
      findBaseOption(argv) ??
      (await detectDefaultBranch(project.projectFolder)) ??
      (await readCheckedOutBranch(project.projectFolder));
    if (project.managed && base) await pushBaseBranch(project.managed, base);
  } catch (error) {
    console.warn(
      '[repository] the project could not be prepared for a pull request:',
      getErrorMessage(error),
    );
  }
}
