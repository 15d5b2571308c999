/*
 * Joins the facts about a failed publish into one prompt, separated by blank lines, and drops the
 * parts that are missing.
 */
import type { DeploymentRun } from '../../../services/cloud/deployments/deployment-run';

/**
 * The heading of the log in the prompt repeats this number as text, so both have to change
 * together.
 */
const MAX_LOG_LENGTH = 12_000;

/** Returns the prompt that asks an agent to repair a failed publish. */
export function buildPublishRepairPrompt(
  run: DeploymentRun | null,
  failure: string,
  workspacePath: string | null,
): string {
  // The negative start keeps the end of the log. A shorter log is kept whole.
  const log = run?.runnerOutput?.slice(-MAX_LOG_LENGTH);
  const facts = run && [
    `Publish: ${run.id}`,
    `Stage: ${run.failureStage ?? run.status}`,
    `Commit: ${run.commitSha ?? 'unknown'}`,
  ];
  return [
    'Fix this project’s failed publish. Diagnose the failure, make the necessary changes, and run relevant checks. Tell me when it is ready to publish again.',
    facts?.join('\n') ?? 'Publishing failed before a publish run was created.',
    workspacePath && `Original publish workspace: ${workspacePath}`,
    `Error:\n${failure}`,
    log && `Publish log (last 12,000 characters):\n${log}`,
  ]
    .filter(Boolean)
    .join('\n\n');
}
