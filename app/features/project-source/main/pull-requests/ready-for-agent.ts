import { isRecord } from '../../../../../base/common/is-record';
import { messageOf } from '../../../../../base/common/message-of';
import { readManagedCheckout } from '../custody/managed-checkout';
import { findPullRequestCustody } from '../custody/pull-request-custody';
import { sendBaseBranch } from '../custody/send-base-branch';
import type { ManagedGitConnection } from '../publishing/managed-remote';
import { readyManagedCheckout } from '../publishing/ready-managed-checkout';
import { checkedOutBranch } from '../workspace/branch-names';
import { detectDefaultBranch } from '../workspace/default-branch';

interface ReadyForAgentServices {
  /** Returns null for a folder that belongs to no project. */
  projectId: (checkout: string) => Promise<string | null>;
  connect: (projectId: string, checkout: string) => Promise<ManagedGitConnection>;
}

const wordsOf = (args: unknown): string[] =>
  isRecord(args) && Array.isArray(args.argv) ? args.argv.map(String) : [];

function baseOf(argv: readonly string[]): string | null {
  const place = argv.findIndex((word) => word === '--base' || word === '-B');
  const joined = argv.find((word) => word.startsWith('--base='));
  return (place >= 0 && argv[place + 1]) || joined?.slice('--base='.length) || null;
}

/**
 * Prepares a checkout for a command with which an agent uses Vostrel Git. A new project is stored there first. The
 * user's commits on the base are pushed, so that they don't appear in the agent's pull request. `args` contains the
 * command line.
 */
export async function readyForAgent(
  checkout: string,
  args: unknown,
  { projectId, connect }: ReadyForAgentServices,
): Promise<void> {
  try {
    if ((await findPullRequestCustody(checkout)) !== 'vostrel') return;
    const argv = wordsOf(args);
    let managed = await readManagedCheckout(checkout);
    const isCreation = argv[0] === 'pr' && argv[1] === 'create';
    // Without a command line, git itself is about to connect to the host. Commands that only read need no preparation.
    if (args ? !isCreation : managed) return;
    let folder = checkout;
    if (!managed) {
      const id = await projectId(checkout);
      if (!id) return;
      const connection = await connect(id, checkout);
      ({ projectFolder: folder } = await readyManagedCheckout(checkout, connection));
      managed = await readManagedCheckout(checkout);
    }
    const base =
      baseOf(argv) ?? (await detectDefaultBranch(folder)) ?? (await checkedOutBranch(folder));
    if (managed && base) await sendBaseBranch(managed, base);
  } catch (error) {
    // The command itself reports the problem.
    console.warn('[repository] the project could not be readied:', messageOf(error));
  }
}
