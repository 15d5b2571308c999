import type { ToolResult } from '../proto/generated/vostrel/agent';
import type { ActorRepositoryHost, ToolCallPayload } from './actor-repository-host';
import type { RepositoryInvocationResult } from './command-line-result';

export interface RepositoryToolPayload extends ToolCallPayload {
  /**
   * Whether this request reports that the agent's command has ended. The command's access to the repository is then
   * revoked.
   */
  git_release?: boolean;
  /** Whether to return the environment variables with which the agent's own git commands can sign in. */
  git_environment?: boolean;
  /** Whether to return the name and email address for the agent's commits. */
  git_identity?: boolean;
  /** The arguments of the `gh pr merge` command, if the agent has merged a pull request with the user's own `gh`. */
  merged?: string[];
  /** Whether the agent's command pushes commits. */
  git_push?: boolean;
}

interface RepositoryToolCall {
  /** The path of the chat's checkout, or an empty string if the operation needs no checkout. */
  root: string;
  conversationId: string;
  toolCallId: string;
  payload: RepositoryToolPayload;
  signal: AbortSignal;
  /** Returns the author for commits in a checkout, or null if there is none. */
  resolveIdentity: (root: string) => Promise<object | null>;
}

const completed = (result: object): RepositoryInvocationResult => ({
  stdout: JSON.stringify(result),
  stderr: '',
  exit_code: 0,
  invocation_status: 'completed',
});

async function runRequestedOperation(
  host: ActorRepositoryHost,
  { root, conversationId, toolCallId, payload, signal, resolveIdentity }: RepositoryToolCall,
): Promise<RepositoryInvocationResult> {
  // The agent's command has ended, so it no longer needs access to the repository.
  if (payload.git_release) {
    await host.releaseCommand(payload, { conversationId });
    return completed({});
  }
  // There is nothing to do, because the agent has already merged the pull request with the user's own `gh`.
  if (payload.merged) return completed({});
  if (payload.git_identity) return completed({ identity: await resolveIdentity(root) });
  const request = { conversationId, signal };
  if (payload.git_environment) return completed(await host.prepareGit(root, payload, request));
  return host.invoke(root, { ...payload, invocation_key: toolCallId }, request);
}

/** Runs an agent's tool call for the repository of its chat. */
export async function executeRepositoryTool(
  host: ActorRepositoryHost,
  call: RepositoryToolCall,
): Promise<ToolResult> {
  const result = await runRequestedOperation(host, call);
  const { exit_code, invocation_status } = result;
  return {
    toolCallId: call.toolCallId,
    outcome: {
      $case: 'repository',
      repository: {
        success: exit_code === 0 && invocation_status === 'completed',
        content: JSON.stringify(result),
        error:
          invocation_status === 'unknown'
            ? 'Repository outcome is unknown. Inspect before retrying.'
            : '',
      },
    },
  };
}
