import type {
  ToolRequest,
  ToolResult,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import type { PublishCurrentWorkspaceResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/publishing';
import type { ToolContext } from 'vostrel-sidecar-runtime/services/desktop-tool-bridge';
import { messageOf } from '../../../../../base/common/message-of';
import { hasGitEntry, isChatWorktree } from '../../../../../base/node/git';
import type { ConversationRecord } from '../../contract/conversation-record';
import type { PublishWorkspaceResult } from '../../contract/publishing';
import { nameCommits } from '../publishing/name-commits';
import { hasOtherHost } from '../publishing/other-host';
import { readStateForCommit } from '../publishing/publish-state';
import {
  findUnaskedCommits,
  listUnaskedFiles,
  refuseTakenBack,
} from '../workspace/own-work/settle-own-work';
import { CANCELLED } from './deployment-request';

interface DeploymentToolOptions {
  getConversation(conversationId: string, signal: AbortSignal): Promise<ConversationRecord | null>;
  /** Whether a publish would bring the work there. */
  isSentToGitHub(projectId: string, projectPath: string): Promise<boolean>;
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

const MOST_NAMES = 8;
const HE_CAN = 'The user can press “Publish” himself.';

/** The user's own commits, and what lies open in his own folder, where nothing is a chat's. */
async function tellOfSent(workspace: string): Promise<string> {
  const found = await findUnaskedCommits(workspace, async () => true);
  const { commits } = found;
  const refusal = refuseTakenBack(found);
  if (refusal) return refusal.error;
  if (commits.length > 0) {
    const what = commits.every(({ files }) => files)
      ? "files of the user's own that this chat has committed"
      : "commits of the user's own that GitHub lacks";
    return `Nothing was published. It would send ${what}: ${nameCommits(commits)}. ${HE_CAN}`;
  }
  if (isChatWorktree(workspace) || !hasGitEntry(workspace)) return '';
  const { changedFiles } = await readStateForCommit(workspace, { withoutSubmoduleFiles: true });
  if (changedFiles.length === 0) return '';
  return `Nothing was published. It would send what the user has changed in the project's own folder: ${changedFiles.slice(0, MOST_NAMES).join(', ')}. ${HE_CAN}`;
}

/** Only the user himself is asked what he publishes. Empty where nothing of his own would be sent. */
async function tellOfOwnWork(workspace: string, isSentToGitHub: boolean): Promise<string> {
  const told = isSentToGitHub ? await tellOfSent(workspace) : '';
  if (told) return told;
  const isSent = async () => isSentToGitHub || hasOtherHost(workspace);
  const own = [...(await listUnaskedFiles(workspace, isSent))];
  const namesOf = (isReworked: boolean) =>
    own.flatMap(([name, file]) => (file.isReworked === isReworked ? [name] : [])).join(', ');
  const [untouched, reworked] = [namesOf(false), namesOf(true)];
  const parts = [
    untouched && `files that the user has begun himself and this chat hasn't changed: ${untouched}`,
    reworked && `files that the user has never committed: ${reworked}`,
  ].filter(Boolean);
  if (parts.length === 0) return '';
  return `Nothing was published. It would send ${parts.join('; and ')}. Ask the user about them: “Commit changes” in “Changes” takes them along or leaves them out, as he says there. Then publish again.`;
}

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
    const { getConversation, isSentToGitHub, publish } = this.options;
    if (!projectPath || !conversationId) {
      return refuse('Deployment requires a trusted local project chat.');
    }
    if (signal.aborted) return refuse(CANCELLED);
    const conversation = await getConversation(conversationId, signal);
    const projectId = conversation?.project_id;
    if (!projectId) return refuse('The current chat is not attached to a project.');
    if (signal.aborted) return refuse(CANCELLED);
    const refusal = await isSentToGitHub(projectId, projectPath)
      .then((isSent) => tellOfOwnWork(projectPath, isSent))
      .catch(messageOf);
    if (refusal) return refuse(refusal);
    if (signal.aborted) return refuse(CANCELLED);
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
