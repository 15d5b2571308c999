import type { ToolResult } from '../proto/generated/vostrel/agent';
import type { ActorRepositoryHost, ToolCallPayload } from './actor-repository-host';
import type { RepositoryInvocationResult } from './invocation';

export interface RepositoryToolPayload extends ToolCallPayload {
  /** The agent's command has ended. */
  git_release?: boolean;
  /** The agent's own commands of git need a way to sign in. */
  git_environment?: boolean;
  /** Git does not know as whom the agent's own commands commit. */
  git_identity?: boolean;
  /** The words with which the agent has had the user's own `gh` merge. */
  merged?: string[];
  /** One of them sends something there. */
  git_push?: boolean;
}

interface RepositoryToolCall {
  /** The conversation's checkout; empty for a release. */
  root: string;
  conversationId: string;
  toolCallId: string;
  payload: RepositoryToolPayload;
  signal: AbortSignal;
  /** As whom the application commits in a checkout; null when nobody knows. */
  resolveIdentity: (root: string) => Promise<object | null>;
}

const completed = (answer: object): RepositoryInvocationResult => ({
  stdout: JSON.stringify(answer),
  stderr: '',
  exit_code: 0,
  invocation_status: 'completed',
});

async function perform(
  host: ActorRepositoryHost,
  { root, conversationId, toolCallId, payload, signal, resolveIdentity }: RepositoryToolCall,
): Promise<RepositoryInvocationResult> {
  if (payload.git_release) {
    await host.releaseCommand(payload, { conversationId });
    return completed({});
  }
  if (payload.merged) return completed({});
  if (payload.git_identity) return completed({ identity: await resolveIdentity(root) });
  const request = { conversationId, signal };
  if (payload.git_environment) return completed(await host.prepareGit(root, payload, request));
  return host.invoke(root, { ...payload, invocation_key: toolCallId }, request);
}

/** What an agent does with the repository of its conversation. */
export async function executeRepositoryTool(
  host: ActorRepositoryHost,
  call: RepositoryToolCall,
): Promise<ToolResult> {
  const result = await perform(host, call);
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
