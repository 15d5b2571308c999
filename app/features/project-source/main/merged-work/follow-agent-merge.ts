import { parseArgs } from 'node:util';
import type { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import type { RepositoryInvocationResult } from 'vostrel-sidecar-runtime/repository/command-line-result';
import { checkedOutBranch } from '../workspace/branch-names';
import { detectDefaultBranch } from '../workspace/default-branch';
import type { PullRequests } from '../workspace/observation/pull-requests';
import { noteDueUpdate } from './due-updates';
import { tellOfMerge, updateProjectFolder } from './update-project-folder';

interface Merge {
  /** What is merged, as its command names it; without one the checkout's own branch. */
  named: string | undefined;
  number: number;
  /** Empty for the checkout's own. */
  repository: string;
}

const TEXT = { type: 'string' } as const;
/** The next word belongs to them. */
const OPTIONS = {
  'author-email': { ...TEXT, short: 'A' },
  body: { ...TEXT, short: 'b' },
  'body-file': { ...TEXT, short: 'F' },
  'match-head-commit': TEXT,
  repo: { ...TEXT, short: 'R' },
  subject: { ...TEXT, short: 't' },
};
const NUMBER = /^(?:#|https:\/\/[^/]+\/(\S+)\/pulls?\/)?(\d+)$/;

/** Null for all other calls; some have no command line at all. */
function readMerge(args: unknown): Merge | null {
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
  pullRequests: Pick<PullRequests, 'lookUp' | 'readMergeState'>,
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
 * Runs an agent's own command line, and brings home what it merges. What keeps the project's folder
 * from it, or was replaced there, is told to the agent, beside what the command has said.
 */
export async function followAgentMerge(
  root: string,
  args: unknown,
  run: () => Promise<ToolResult>,
  pullRequests: Pick<PullRequests, 'lookUp' | 'readMergeState'>,
): Promise<ToolResult> {
  const merge = readMerge(args);
  if (!merge) return run();
  // The command may delete the branch, and switch to another.
  const current = await checkedOutBranch(root);
  const trunk = await detectDefaultBranch(root);
  if (trunk) await noteDueUpdate(root, trunk);
  const result = await run();
  if (result.outcome?.$case !== 'repository') return result;
  const { repository } = result.outcome;
  const said: RepositoryInvocationResult = JSON.parse(repository.content);
  if (said.invocation_status === 'not_started') return result;
  // One that fails may have merged all the same, and only have stumbled over the branch afterwards.
  const pr = await findMerged(root, merge, current, pullRequests).catch(() => null);
  if (!pr?.baseBranch) return result;
  const update = await updateProjectFolder(root, pr.baseBranch);
  if (update.isUpdated && !update.replaced && repository.success) return result;
  const stderr = [said.stderr.trimEnd(), tellOfMerge(`PR #${pr.number} is merged.`, update)];
  const content = JSON.stringify({ ...said, stderr: stderr.filter(Boolean).join('\n') });
  return { ...result, outcome: { $case: 'repository', repository: { ...repository, content } } };
}
