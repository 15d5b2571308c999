import { isRecord } from '../../../../../base/common/is-record';
import { messageOf } from '../../../../../base/common/message-of';
import { readManagedCheckout } from '../custody/managed-checkout';
import { findPullRequestHost } from '../custody/pull-request-host';
import { pushBaseBranch } from '../custody/push-base-branch';
import { connectToVostrelGit } from '../publishing/connect-to-vostrel-git';
import type { ManagedGitConnection } from '../publishing/managed-remote';
import { readCheckedOutBranch } from '../workspace/branch-names';
import { detectDefaultBranch } from '../workspace/default-branch';

interface ReadyForAgentServices {
  /** Returns null for a folder that belongs to no project. */
  projectId: (checkout: string) => Promise<string | null>;
  connect: (projectId: string, checkout: string) => Promise<ManagedGitConnection>;
}

const wordsOf = (args: unknown): string[] =>
  isRecord(args) && Array.isArray(args.argv) ? args.argv.map(String) : [];

function baseOf(argv: readonly string[]): string | null {
  const optionIndex = argv.findIndex((word) => word === '--base' || word === '-B');
  const joined = argv.find((word) => word.startsWith('--base='));
  return (optionIndex >= 0 && argv[optionIndex + 1]) || joined?.slice('--base='.length) || null;
}

/**
 * Prepares a checkout for an agent's command that uses Vostrel Git. If the project isn't stored there yet, stores it.
 * Also pushes the user's commits on the base branch, so that they don't appear in the agent's pull request.
 * `commandLine` contains the command line.
 */
export async function prepareForAgentCommand(
  checkout: string,
  commandLine: unknown,
  { projectId, connect }: ReadyForAgentServices,
): Promise<void> {
  try {
    if ((await findPullRequestHost(checkout)) !== 'vostrel') return;
    const argv = wordsOf(commandLine);
    let managed = await readManagedCheckout(checkout);
    const isCreation = argv[0] === 'pr' && argv[1] === 'create';
    // Of all `gh` commands, only `gh pr create` needs this preparation. Without a command line, git itself is about to
    // connect. It needs the preparation only if the project isn't stored on Vostrel Git yet.
    if (commandLine ? !isCreation : managed) return;
    let folder = checkout;
    if (!managed) {
      const id = await projectId(checkout);
      if (!id) return;
      const connection = await connect(id, checkout);
      ({ projectFolder: folder } = await connectToVostrelGit(checkout, connection));
      managed = await readManagedCheckout(checkout);
    }
    const base =
      baseOf(argv) ?? (await detectDefaultBranch(folder)) ?? (await readCheckedOutBranch(folder));
    if (managed && base) await pushBaseBranch(managed, base);
  } catch (error) {
    // Only logs the error, because the agent's command will report the same one.
    console.warn(
      '[repository] the project could not be prepared for a pull request:',
      messageOf(error),
    );
  }
}
