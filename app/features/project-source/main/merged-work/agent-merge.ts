import { parseArgs } from 'node:util';
import type { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import type { RepositoryInvocationResult } from 'vostrel-sidecar-runtime/repository/command-line-result';
import { readCheckedOutBranch } from '../workspace/branch-names';
import { detectDefaultBranch } from '../workspace/default-branch';
import type { PullRequestService } from '../workspace/observation/pull-requests';
import { recordPendingUpdate } from './pending-updates';
import { describeProjectFolderUpdate, updateProjectFolder } from './update-project-folder';

interface Merge {
  /**
   * The number, address or branch of the pull request, as given in the command. If it is missing, `gh` merges the pull
   * request of the current branch.
   */
  named: string | undefined;
  number: number;
  /** The repository that the command names; empty for the checkout's own. */
  repository: string;
}

const TEXT = { type: 'string' } as const;
/** The options of `gh pr merge` that are followed by a value. */
const OPTIONS = {
  'author-email': { ...TEXT, short: 'A' },
  body: { ...TEXT, short: 'b' },
  'body-file': { ...TEXT, short: 'F' },
  'match-head-commit': TEXT,
  repo: { ...TEXT, short: 'R' },
  subject: { ...TEXT, short: 't' },
};
const NUMBER = /^(?:#|https:\/\/[^/]+\/(\S+)\/pulls?\/)?(\d+)$/;

/** Parses a `gh pr merge` command. Returns null for any other call, including those without a command line. */
function parseMergeCommand(args: unknown): Merge | null {
  const [group, command, ...words] = (args as { argv: string[] } | undefined)?.argv ?? [];
  if (group !== 'pr' || command !== 'merge') return null;
  const { values, positionals } = parseArgs({
    args: words,
    options: OPTIONS,
    strict: false,
    allowPositionals: true,
  });
  const [named] = positionals;
  const [, repository = '', number = 0] = NUMBER.exec(named ?? '') ?? [];
  return { named, number: Number(number), repository: repository || String(values.repo ?? '') };
}

async function findMerged(
  root: string,
  { named, number, repository }: Merge,
  current: string | null,
  pullRequests: Pick<PullRequestService, 'lookUp' | 'readMergeState'>,
) {
  const branch = named ?? current ?? '';
  const seen = number
    ? await pullRequests.readMergeState(root, { number, branch: '', baseBranch: null })
    : await pullRequests.lookUp(root, { branch, baseBranch: null });
  const pr = seen && 'pr' in seen ? seen.pr : null;
  const own = `/${pr?.repository}`.toLowerCase();
  const isHere = !repository || `/${repository}`.toLowerCase().endsWith(own);
  return pr?.state === 'MERGED' && isHere ? pr : null;
}

/**
 * Runs an agent's command. If it has merged a pull request, updates the project folder, and adds any problem or
 * replaced files to the command's error output for the agent.
 */
export async function runCommandAndUpdateProjectFolder(
  root: string,
  args: unknown,
  runCommand: () => Promise<ToolResult>,
  pullRequests: Pick<PullRequestService, 'lookUp' | 'readMergeState'>,
): Promise<ToolResult> {
  const merge = parseMergeCommand(args);
  if (!merge) return runCommand();
  // Read before the command runs, because it may delete the branch and switch to another one.
  const current = await readCheckedOutBranch(root);
  const trunk = await detectDefaultBranch(root);
  if (trunk) await recordPendingUpdate(root, trunk);
  const result = await runCommand();
  if (result.outcome?.$case !== 'repository') return result;
  const { repository } = result.outcome;
  const output: RepositoryInvocationResult = JSON.parse(repository.content);
  if (output.invocation_status === 'not_started') return result;
  // Even a failed command may have merged the pull request, and then failed to delete the branch.
  const pr = await findMerged(root, merge, current, pullRequests).catch(() => null);
  if (!pr?.baseBranch) return result;
  const update = await updateProjectFolder(root, pr.baseBranch);
  if (update.isUpdated && !update.replaced && repository.success) return result;
  const stderr = [
    output.stderr.trimEnd(),
    describeProjectFolderUpdate(`PR #${pr.number} is merged.`, update),
  ];
  const content = JSON.stringify({ ...output, stderr: stderr.filter(Boolean).join('\n') });
  return { ...result, outcome: { $case: 'repository', repository: { ...repository, content } } };
}
