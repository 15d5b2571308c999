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
  /** Null for a folder of no project. */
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
 * A new project gets its place on Vostrel Git with the first command of an agent that needs one, and
 * what he proposes is compared with the commits that the user has now. `args` hold the command line.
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
    // Without a command line it is his own git that wants to go there. To look changes nothing.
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
    // The command itself says what is wrong.
    console.warn('[repository] the project could not be readied:', messageOf(error));
  }
}
