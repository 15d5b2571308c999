import type {
  ToolRequest,
  ToolResult,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import type { PublishCurrentWorkspaceResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/publishing';
import type { ToolContext } from 'vostrel-sidecar-runtime/services/desktop-tool-bridge';
import type { ConversationRecord } from '../../contract/conversation-record';
import type { PublishWorkspaceResult } from '../../contract/publishing';
import { listUnaskedFiles } from '../workspace/actions/settle-own-files';
import { readablePath } from '../workspace/checkpoints/checkpoint-git';
import { CANCELLED } from './deployment-request';

interface DeploymentToolOptions {
  getConversation(conversationId: string, signal: AbortSignal): Promise<ConversationRecord | null>;
  publish(
    request: { projectId: string; projectPath: string },
    signal: AbortSignal,
  ): Promise<PublishWorkspaceResult>;
}

export const createDeploymentToolDefinitions = () => [
  {
    name: 'publish_current_workspace',
    description:
      "Queue a fresh deployment of the current local workspace after code changes are complete. The desktop automatically commits and pushes the active worktree, merges it into the repository's main or master branch, and pushes the exact merged commit; that commit is built and started at an address on this computer. Do not ask the user to merge or check out the deployment branch; report any structured conflict or dirty-worktree failure. The answer comes once the app is live, with its address, or the build has failed, with its output, or values of the user are missing. A server has to listen on the port that the variable PORT names. Each version starts in a fresh folder, without the files that the app has written in the former one: whatever it saves, a database included, belongs into the folder that DATA_DIR names. Elsewhere, such as in previews, DATA_DIR is not set: fall back to a folder that git ignores. Never ask for or handle production secrets.",
    owner: 'desktop' as const,
    capability: {
      type: 'deployment',
      version: 'v1',
      isolation_mode: 'desktop_owned' as const,
    },
    input_schema: { type: 'object', properties: {} },
  },
];

const refuse = (errorMessage: string): PublishCurrentWorkspaceResult => ({
  success: false,
  deploymentId: '',
  status: '',
  notice: '',
  errorMessage,
});

/** Only the user himself is asked what he publishes. */
const tellOfOwnFiles = (names: readonly string[]) =>
  `Nothing was published. It would send files that the user has begun himself and this chat hasn't changed: ${names.join(', ')}. Ask the user about them. If they go along, commit them and publish again. If not, “Commit changes” in “Changes” lets the user leave them out.`;

/** Publishes for agents, in the same way as for the user. */
export class DeploymentToolAdapter {
  constructor(private readonly options: DeploymentToolOptions) {}

  execute = async (
    { toolCallId, params }: ToolRequest,
    context: ToolContext,
  ): Promise<ToolResult | null> => {
    if (params?.$case !== 'publishCurrentWorkspace') return null;
    const publishCurrentWorkspace = await this.publish(context);
    return { toolCallId, outcome: { $case: 'publishCurrentWorkspace', publishCurrentWorkspace } };
  };

  /** The chat says which project it is, and the runtime where its files are. */
  private async publish({
    projectPath,
    conversationId,
    signal,
  }: ToolContext): Promise<PublishCurrentWorkspaceResult> {
    const { getConversation, publish } = this.options;
    if (!projectPath || !conversationId) {
      return refuse('Deployment requires a trusted local project chat.');
    }
    if (signal.aborted) return refuse(CANCELLED);
    const conversation = await getConversation(conversationId, signal);
    const projectId = conversation?.project_id;
    if (!projectId) return refuse('The current chat is not attached to a project.');
    if (signal.aborted) return refuse(CANCELLED);
    const own = [...(await listUnaskedFiles(projectPath)).keys()].map(readablePath);
    if (own.length > 0) return refuse(tellOfOwnFiles(own));
    const result = await publish({ projectId, projectPath }, signal);
    if (!result.success) return refuse(result.error);
    const { status } = result.deployment;
    return {
      success: true,
      deploymentId: result.runId,
      errorMessage: '',
      notice: result.notice ?? '',
      status: typeof status === 'string' ? status : 'queued',
    };
  }
}
