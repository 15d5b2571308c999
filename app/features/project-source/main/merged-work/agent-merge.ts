import { parseArgs } from 'node:util';
import type { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import type { RepositoryInvocationResult } from 'vostrel-sidecar-runtime/repository/command-line-result';
import { readCheckedOutBranch } from '../workspace/branch-names';
import { detectDefaultBranch } from '../workspace/default-branch';
import type { PullRequestService } from '../workspace/observation/pull-requests';
import { recordBranchToPull } from './pending-updates';
import { describeProjectFolderUpdate, updateProjectFolder } from './update-project-folder';

interface MergeCommand {
  /**
   * The number, address or branch of the pull request, as given in the command. If it is missing, `gh` merges the pull
   * request of the current branch.
   */
  pullRequest: string | undefined;
  /** The number of the pull request, or 0 if the command doesn't contain it. */
  number: number;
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
const PULL_REQUEST_NUMBER = /^(?:#|https:\/\/[^/]+\/(?<repository>\S+)\/pulls?\/)?(?<number>\d+)$/;

/** Parses a `gh pr merge` command. Returns null for any other call, including those without a command line. */
function parseMergeCommand(toolArguments: unknown): MergeCommand | null {
  const [group, command, ...words] = (toolArguments as { argv: string[] } | undefined)?.argv ?? [];
  if (group !== 'pr' || command !== 'merge') return null;
  const { values, positionals } = parseArgs({
    args: words,
    options: OPTIONS,
    strict: false,
    allowPositionals: true,
  });
  const [pullRequest] = positionals;
  const { number = 0, repository } = PULL_REQUEST_NUMBER.exec(pullRequest ?? '')?.groups ?? {};
  return {
    pullRequest,
    number: Number(number),
    repository: repository || String(values.repo ?? ''),
  };
}

/**
 * Returns the pull request of a `gh pr merge` command if it has been merged and belongs to the checkout's repository.
 */
async function findMergedPullRequest(
  root: string,
  { pullRequest, number, repository }: MergeCommand,
  currentBranch: string | null,
  pullRequests: Pick<PullRequestService, 'lookUp' | 'readMergeState'>,
) {
  // `gh pr merge` accepts a number, a branch, or nothing for the checked-out branch.
  const branch = pullRequest ?? currentBranch ?? '';
  const response = number
    ? await pullRequests.readMergeState(root, { number, branch: '', baseBranch: null })
    : await pullRequests.lookUp(root, { branch, baseBranch: null });
  const pr = response && 'pr' in response ? response.pr : null;
  if (pr?.state !== 'MERGED') return null;
  if (!repository) return pr;
  // `repository` may begin with "github.com/", so compare only the end of the path.
  const ownRepository = `/${pr.repository}`.toLowerCase();
  return `/${repository}`.toLowerCase().endsWith(ownRepository) ? pr : null;
}

/**
 * Runs an agent's command. If the command has merged a pull request, also updates the project folder. If this update
 * fails or replaces the user's files, adds a message for the agent to the command's error output.
 */
export async function runAgentCommandAndPullIfMerged(
  root: string,
  toolArguments: unknown,
  runCommand: () => Promise<ToolResult>,
  pullRequests: Pick<PullRequestService, 'lookUp' | 'readMergeState'>,
): Promise<ToolResult> {
  const mergeCommand = parseMergeCommand(toolArguments);
  if (!mergeCommand) return runCommand();
  // Reads the branch before the command runs, because the command may delete the branch and switch to another one.
  const currentBranch = await readCheckedOutBranch(root);
  const mainBranch = await detectDefaultBranch(root);
  if (mainBranch) await recordBranchToPull(root, mainBranch);

  const result = await runCommand();
  if (result.outcome?.$case !== 'repository') return result;
  const { repository } = result.outcome;
  const output: RepositoryInvocationResult = JSON.parse(repository.content);
  if (output.invocation_status === 'not_started') return result;

  // Even a failed command may have merged the pull request, and then failed to delete the branch.
  const pr = await findMergedPullRequest(root, mergeCommand, currentBranch, pullRequests).catch(
    () => null,
  );
  if (!pr?.baseBranch) return result;
  const update = await updateProjectFolder(root, pr.baseBranch);
  if (update.isUpdated && update.replaced.length === 0 && repository.success) return result;

  const explanation = describeProjectFolderUpdate(`PR #${pr.number} is merged.`, update);
  const stderr = [output.stderr.trimEnd(), explanation].filter(Boolean).join('\n');
  const content = JSON.stringify({ ...output, stderr });
  return { ...result, outcome: { $case: 'repository', repository: { ...repository, content } } };
}
