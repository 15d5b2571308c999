import { CleanUps } from '../../../base/common/clean-ups';
import { PROJECT_SOURCE_IPC } from '../../features/project-source/contract';
import {
  MAX_PREVIEW_BYTES,
  readOpenedFileBytes,
  withAllowedProjectFile,
} from '../../features/project-source/main/files/allowed-file';
import type { AllowedRoot } from '../../features/project-source/main/files/allowed-roots';
import { overwriteOpenedFile } from '../../features/project-source/main/files/overwrite-file';
import { backendChannels, sidecarChannels } from '../../shared/channels/backend';
import { credentialChannels, type ProviderId } from '../../shared/channels/credentials';
import { fileChannels } from '../../shared/channels/files';
import { sessionChannels } from '../../shared/channels/session';
import { failureOf } from '../../shared/ipc-failure';
import type { IpcResult, ServiceRecord } from '../../shared/ipc-result';
import { PERMISSION_MODES } from '../../shared/permission-mode';
import type { PermissionDecision } from '../../shared/permission-prompt';
import type { ChannelRegistry } from '../../shell';
import { PROVIDERS } from '../credentials/stored-provider-file';
import type { Backend } from './backend';
import type { DesktopTools } from './desktop-tools';
import { statusOf } from './initialize-backend';
import type { Permissions } from './permissions';
import type { HostCommandService } from './prompts/host-command-service';
import type { PromptContextService } from './prompts/prompt-context-service';
import { getReadySidecarClient } from './ready-sidecar-client';
import { validateProviderKey } from './validate-provider-key';

export interface MainBackendIpcOptions {
  getBackend: () => Backend | null;
  hostCommands: HostCommandService;
  promptContextService: Pick<PromptContextService, 'prefetch'>;
  permissions: Permissions;
  getAllowedProjectRoots: () => Iterable<AllowedRoot>;
  createDesktopToolDefinitions: DesktopTools['createDesktopToolDefinitions'];
  /** Fails when nobody is signed in. */
  getSavedProviderCredential?: (provider: ProviderId) => Promise<string | null>;
}

type Failure = Extract<IpcResult, { success: false }>;

const NO_TASK_RUNTIME = 'No local task runtime connected';
const NO_PULL_REQUEST_RUNTIME = 'No local Pull Request observation runtime connected';

const refuse = (error: string, more: Partial<Failure> = {}): Failure => ({
  success: false,
  error,
  ...more,
});
const NOT_READY = { code: 'origin_runtime_unavailable', retryable: true };

/** Channels that say no more than whether it worked. */
async function attempt(operation: () => Promise<unknown>, fallback: string): Promise<IpcResult> {
  try {
    await operation();
    return { success: true };
  } catch (error) {
    return failureOf(error, fallback);
  }
}

const textOrNull = (text: string): string | null => text || null;

/** Everything that the window asks of the agent runtime. There need not be one. */
export function setupMainBackendIpc(
  channels: ChannelRegistry,
  options: MainBackendIpcOptions,
): () => void {
  const { getBackend, hostCommands, permissions, promptContextService } = options;
  const cleanUps = new CleanUps();
  const handle: ChannelRegistry['handle'] = (channel, handler) => {
    const remove = channels.handle(channel, handler);
    cleanUps.add(remove);
    return remove;
  };
  const readyBackend = () => {
    const backend = getBackend();
    return backend?.isReady() ? backend : null;
  };
  const taskRuntime = (reason: string) => getReadySidecarClient(getBackend(), reason);

  handle(backendChannels.getStatus, () => statusOf(getBackend()));

  handle(backendChannels.getTools, async () => {
    if (!readyBackend()) return { ...refuse('Backend not ready'), tools: [] };
    const own: ServiceRecord[] = (await options.createDesktopToolDefinitions()).map(
      (definition) => ({ ...definition }),
    );
    try {
      const client = await getReadySidecarClient(getBackend(), 'tool-catalog');
      return { success: true, tools: [...own, ...(await client.describeTools())] };
    } catch (error) {
      return { ...failureOf(error, 'Local sidecar is not ready'), tools: own };
    }
  });

  handle(credentialChannels.validateProvider, async (_sender, request) => {
    const { apiKey, useSaved = apiKey === undefined } = request ?? {};
    const provider = PROVIDERS.find((known) => known === request?.provider);
    if (!provider) throw new Error('A supported provider is required');
    if (apiKey !== undefined && typeof apiKey !== 'string') {
      throw new Error('apiKey must be a string');
    }
    if (typeof useSaved !== 'boolean') throw new Error('useSaved must be a boolean');
    const saved =
      apiKey === undefined && useSaved && (await options.getSavedProviderCredential?.(provider));
    return validateProviderKey(getBackend(), provider, apiKey ?? (saved || ''));
  });

  handle(backendChannels.getPermissionSnapshot, () => permissions.broker.snapshot());
  handle(backendChannels.respondToPermission, (_sender, requestId, conversationId, decision) =>
    answerPermission(options, requestId, conversationId ?? undefined, decision),
  );
  handle(backendChannels.registerToolCallOwner, (_sender, toolCallId, conversationId) => {
    if (!toolCallId || !conversationId) {
      return refuse('toolCallId and conversationId are required');
    }
    permissions.toolCallConversationOwners.set(toolCallId, conversationId);
    return { success: true };
  });

  handle(sidecarChannels.recoverRuntime, async () => {
    const backend = readyBackend();
    if (!backend) return { ...refuse('Backend not ready', NOT_READY), admissionRejected: true };
    return attempt(() => backend.retryRuntime(), 'Failed to recover runtime');
  });
  handle(sidecarChannels.submitPrompt, (_sender, payload) => hostCommands.submitPrompt(payload));
  handle(sidecarChannels.settlePromptSubmission, (_sender, ids) => {
    const conversationId = String(ids?.conversationId ?? '').trim();
    const clientMessageId = String(ids?.clientMessageId ?? '').trim();
    if (!conversationId || !clientMessageId) return { success: false };
    hostCommands.settlePrompt(conversationId, clientMessageId);
    return { success: true };
  });
  handle(sidecarChannels.prepareConversation, async (_sender, rawId, gitUpdatedAt) => {
    const conversationId = typeof rawId === 'string' ? rawId.trim() : '';
    const backend = readyBackend();
    if (!conversationId || !backend) return { success: false };
    promptContextService.prefetch(conversationId, gitUpdatedAt);
    try {
      await backend.prepareSidecarConversation(conversationId);
      return { success: true };
    } catch (error) {
      console.debug('[prepare-conversation] Sidecar warm-up skipped', {
        conversationId,
        failure: error instanceof Error ? error.name : typeof error,
      });
      return { success: false };
    }
  });
  handle(sidecarChannels.updatePermissionMode, async (_sender, request) => {
    const { permissionMode } = request ?? {};
    const conversationId = String(request?.conversationId ?? '').trim();
    if (!conversationId || !PERMISSION_MODES.includes(permissionMode)) {
      return refuse('conversationId and permissionMode are required');
    }
    const backend = readyBackend();
    if (!backend) return refuse('Backend not ready', NOT_READY);
    return attempt(
      () => backend.updateSidecarPermissionMode(conversationId, permissionMode),
      'Failed to update live permission mode',
    );
  });
  handle(sidecarChannels.cancelConversation, async (_sender, conversationId, targetCommandId) => {
    if (!readyBackend()) return refuse('Backend not ready');
    return attempt(
      () => hostCommands.cancelConversation(conversationId, targetCommandId),
      'Failed to cancel conversation',
    );
  });

  const taskOutput =
    (subscribes: boolean) => async (_sender: unknown, taskId: string, id: string) => {
      if (!taskId || !id) return refuse('taskId and conversationId are required');
      return attempt(async () => {
        const client = await taskRuntime(
          subscribes ? 'subscribe-task-output' : 'unsubscribe-task-output',
        );
        const isHonoured = subscribes
          ? await client.subscribeTaskOutput(taskId, id)
          : await client.unsubscribeTaskOutput(taskId, id);
        if (!isHonoured) throw new Error('Task is unavailable');
      }, NO_TASK_RUNTIME);
    };
  handle(backendChannels.subscribeTaskOutput, taskOutput(true));
  handle(backendChannels.unsubscribeTaskOutput, taskOutput(false));
  handle(backendChannels.listBackgroundTasks, async (_sender, projectPath, conversationId) => {
    if (!projectPath || !conversationId) {
      return { ...refuse('projectPath and conversationId are required'), tasks: [] };
    }
    try {
      const client = await taskRuntime('list-background-tasks');
      const tasks = await client.listBackgroundTasks(projectPath, conversationId);
      return { success: true, tasks };
    } catch (error) {
      return { ...failureOf(error, NO_TASK_RUNTIME), tasks: [] };
    }
  });
  handle(backendChannels.stopBackgroundTask, async (_sender, projectPath, taskId, id) => {
    if (!projectPath || !taskId || !id) {
      return refuse('projectPath, taskId, and conversationId are required');
    }
    return attempt(async () => {
      const client = await taskRuntime('stop-background-task');
      if (!(await client.stopBackgroundTask(projectPath, taskId, id))) {
        throw new Error('Failed to stop background task');
      }
    }, NO_TASK_RUNTIME);
  });
  handle(PROJECT_SOURCE_IPC.observeTaskPullRequests, async (_sender, requests) => {
    if (!Array.isArray(requests)) {
      return { ...refuse('Observation requests are required'), observations: [] };
    }
    try {
      const client = await taskRuntime('observe-task-pull-requests');
      const observed = await client.observeTaskPullRequests(
        requests.map(({ taskId, taskVersion, repositoryFullName, number }) => ({
          taskId,
          taskVersion,
          repositoryFullName,
          number,
        })),
      );
      const observations = observed.map((observation) => ({
        ...observation,
        state: textOrNull(observation.state),
        mergedAt: textOrNull(observation.mergedAt),
        mergeCommitSha: textOrNull(observation.mergeCommitSha),
        headSha: textOrNull(observation.headSha),
        url: textOrNull(observation.url),
        title: textOrNull(observation.title),
        observedAt: textOrNull(observation.observedAt),
        errorCode: textOrNull(observation.errorCode),
        message: textOrNull(observation.message),
      }));
      return { success: true as const, observations };
    } catch (error) {
      return { ...failureOf(error, NO_PULL_REQUEST_RUNTIME), observations: [] };
    }
  });

  handle(fileChannels.readFile, (_sender, path) =>
    withAllowedProjectFile(
      path,
      options.getAllowedProjectRoots(),
      { maxBytes: MAX_PREVIEW_BYTES },
      async (file) => (await readOpenedFileBytes(file)).toString(),
    ),
  );
  handle(fileChannels.writeFile, (_sender, path, content) => {
    if (typeof content !== 'string') throw new Error('Only texts can be written');
    return withAllowedProjectFile(
      path,
      options.getAllowedProjectRoots(),
      { writable: true },
      (file) => overwriteOpenedFile(file, content),
    );
  });

  handle(sessionChannels.getId, () => {
    const storage = getBackend()?.getSessionStorage();
    return storage
      ? { success: true as const, sessionId: storage.getSessionId() }
      : { ...refuse('Session not available'), sessionId: null };
  });
  handle(sessionChannels.getMachineId, () => {
    const storage = getBackend()?.getSessionStorage();
    return storage
      ? { success: true as const, machineId: storage.getMachineId() }
      : { ...refuse('Session storage not available'), machineId: null };
  });

  return () => {
    hostCommands.dispose();
    cleanUps.run();
  };
}

/** Each prompt is answered once; an answer that did not arrive can be given again. */
async function answerPermission(
  { permissions, getBackend }: MainBackendIpcOptions,
  requestId: string,
  conversationId: string | undefined,
  decision: PermissionDecision,
): Promise<IpcResult<{ settled?: boolean }>> {
  const { broker, toolCallConversationOwners } = permissions;
  if (!requestId || decision?.requestId !== requestId) {
    return refuse('Permission request identity mismatch');
  }
  const result = broker.reserve(requestId, conversationId);
  if (result.status !== 'acquired') {
    return { success: true, settled: result.status === 'missing' };
  }
  const { reservation } = result;
  const { prompt, settleLocally } = reservation.claim;
  try {
    if (settleLocally) {
      await settleLocally(decision);
    } else {
      const backend = getBackend();
      if (!backend?.isReady()) {
        broker.release(reservation);
        return refuse('Backend not ready');
      }
      await backend.respondToPermission(prompt.correlationId, decision);
      toolCallConversationOwners.delete(prompt.correlationId);
    }
    broker.commit(reservation);
    return { success: true };
  } catch (error) {
    if (!broker.release(reservation)) toolCallConversationOwners.delete(prompt.correlationId);
    return failureOf(error, 'Failed to answer permission request');
  }
}
