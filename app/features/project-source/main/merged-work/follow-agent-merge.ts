import type { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import type { PullRequests } from '../workspace/observation/pull-requests';
import { tellOfMerge, updateProjectFolder } from './update-project-folder';

const NUMBER = /^(?:https:\/\/\S+\/pulls?\/)?(\d+)$/;

/** Null for all other calls; some have no command line at all. */
function mergedNumber(args: unknown): number | null {
  const [group, command, ...words] = (args as { argv: string[] } | undefined)?.argv ?? [];
  if (group !== 'pr' || command !== 'merge') return null;
  const [, number] = words.map((word) => NUMBER.exec(word)).find((found) => found) ?? [];
  return number ? Number(number) : null;
}

/**
 * Brings home what an agent has merged by its own command line. What keeps the project's folder from it
 * is told to the agent, beside what the command has said.
 */
export async function followAgentMerge(
  root: string,
  args: unknown,
  result: ToolResult,
  pullRequests: Pick<PullRequests, 'readMergeState'>,
): Promise<ToolResult> {
  const answer = result.outcome?.$case === 'repository' ? result.outcome.repository : null;
  const number = answer?.success ? mergedNumber(args) : null;
  if (!answer || !number) return result;
  const request = { number, branch: '', baseBranch: null };
  const seen = await pullRequests.readMergeState(root, request).catch(() => null);
  if (seen?.pr?.state !== 'MERGED' || !seen.pr.baseBranch) return result;
  const update = await updateProjectFolder(root, seen.pr.baseBranch);
  if (update.isUpdated) return result;
  const said = JSON.parse(answer.content);
  const stderr = [said.stderr, tellOfMerge(`Merged PR #${number}.`, update)];
  const content = JSON.stringify({ ...said, stderr: stderr.filter(Boolean).join('\n') });
  return { ...result, outcome: { $case: 'repository', repository: { ...answer, content } } };
}
