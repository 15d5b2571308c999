import type { HostActionRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import type { AllowedRoot } from '../files/allowed-roots';
import { readGitDiffFile } from '../workspace/diffs/git-diffs';
import { checkedOutBranch } from '../workspace/git-context';
import { filePathOf, invalidArgument, textOf, trimmedText } from './host-operation';

/** What the host is asked before an operation that a guest wants. */
export interface GuestQuestion {
  conversationId: string;
  guestId: string;
  operationName: string;
  projectPath: string;
  /** Such as "Push the branch main". */
  description: string;
  /** The changes that it is about, as a diff. */
  patch: string;
}

/** Answers whether the host has allowed it; once the signal ends, the question is withdrawn. */
export type AskHost = (question: GuestQuestion, signal: AbortSignal) => Promise<boolean>;

type Words = Pick<GuestQuestion, 'description'> & { patch?: string };

const pushed = async (root: string) => `the branch ${(await checkedOutBranch(root)) ?? 'HEAD'}`;

async function describeRevert(
  { payload = {} }: HostActionRequest,
  root: string,
  roots: Iterable<AllowedRoot>,
): Promise<Words> {
  const path = filePathOf(payload);
  const mode = textOf(payload, 'mode');
  const { diff } = await readGitDiffFile(
    root,
    path,
    mode === 'staged' ? 'staged' : 'unstaged',
    roots,
  );
  const verbs: Record<string, string> = { staged: 'Unstage', untracked: 'Delete' };
  return { description: `${verbs[mode] ?? 'Discard the changes to'} ${path}`, patch: diff };
}

function describeSwitch({ payload = {} }: HostActionRequest): Words {
  const [branch, newBranch, base] = ['branch', 'newBranch', 'baseBranch'].map((key) =>
    trimmedText(payload, key),
  );
  if (newBranch) {
    return { description: `Create the branch ${newBranch}${base ? ` from ${base}` : ''}` };
  }
  if (!branch) throw invalidArgument('Branch is required.');
  return { description: `Switch to the branch ${branch}` };
}

/** An operation in the host's words. */
export async function describeOperation(
  request: HostActionRequest,
  root: string,
  roots: Iterable<AllowedRoot>,
): Promise<Words> {
  const { operationName, payload = {} } = request;
  const action = textOf(payload, 'operation');
  switch (operationName) {
    case 'git.revert_file':
      return describeRevert(request, root, roots);
    case 'git.switch_branch':
      return describeSwitch(request);
    case 'git.push':
      return { description: `Push ${await pushed(root)}` };
    case 'git.action':
      return action === 'push'
        ? { description: `Commit all changes and push ${await pushed(root)}` }
        : { description: `Git action: ${action}` };
    default:
      return { description: `Host operation: ${operationName}` };
  }
}
