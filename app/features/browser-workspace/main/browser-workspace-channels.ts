import { CleanUps } from '../../../../base/common/clean-ups';
import { messageOf } from '../../../../base/common/message-of';
import { hasText } from '../../../../base/common/non-empty-text';
import { createIpcFailure } from '../../../shared/ipc-failure';
import type { ChannelRegistry, PageContents, Sender, Unsubscribe } from '../../../shell';
import {
  BROWSER_MUTATION_AUTH_CHANNEL,
  BROWSER_WORKSPACE_IPC,
  type BrowserAnswer,
  type BrowserGuestRegistration,
  type BrowserStateAnswer,
  type BrowserWorkspaceStateSnapshot,
  type ConversationWorkspaceAnswer,
} from '../contract/browser-workspace';
import type { EnvRequestAnswer, EnvRequestDismissal } from '../contract/env-requests';
import type { BrowserWorkspaceService } from './browser-workspace-service';
import {
  BrowserWorkspaceBindingConflictError,
  type ConversationWorkspace,
} from './conversation-workspaces';

function browserWorkspaceFailure(error: unknown): ConversationWorkspaceAnswer {
  if (!(error instanceof BrowserWorkspaceBindingConflictError)) {
    return createIpcFailure(messageOf(error) || 'Browser workspace failed.');
  }
  const { message, code, boundProjectPath, requestedProjectPath } = error;
  return { ...createIpcFailure(message), code, boundProjectPath, requestedProjectPath };
}

const isPositiveInteger = (value: unknown) => Number.isSafeInteger(value) && Number(value) > 0;

const isGuest = ({ workspaceId, tabId, webContentsId }: BrowserGuestRegistration) =>
  Boolean(workspaceId && tabId) && isPositiveInteger(webContentsId);

const isViewport = ({ viewportWidth, viewportHeight }: BrowserGuestRegistration) =>
  isPositiveInteger(viewportWidth) && isPositiveInteger(viewportHeight);

const hasNoViewport = ({ viewportWidth, viewportHeight }: BrowserGuestRegistration) =>
  viewportWidth === undefined && viewportHeight === undefined;

/** Returns the page that has sent the request. The cast is safe: only the window's own page can use these channels. */
const pageOf = ({ contents }: Sender) => contents as PageContents;

type State = BrowserWorkspaceStateSnapshot | null;

const createStateAnswer = (state: State): BrowserStateAnswer =>
  state ? { success: true, state } : { success: false, state: null };

/** Returns the workspace's new state, or a failure with a message for the user. */
async function respondWithState(operation: Promise<State>): Promise<BrowserStateAnswer> {
  try {
    return createStateAnswer(await operation);
  } catch (error) {
    return createIpcFailure(messageOf(error));
  }
}

async function respondWithConversation(
  operation: Promise<ConversationWorkspace>,
): Promise<ConversationWorkspaceAnswer> {
  try {
    return { success: true, ...(await operation) };
  } catch (error) {
    return browserWorkspaceFailure(error);
  }
}

async function respond(operation: Promise<void>): Promise<BrowserAnswer> {
  try {
    await operation;
    return { success: true };
  } catch (error) {
    return createIpcFailure(messageOf(error));
  }
}

const succeeded = { success: true as const };

const hasRequestId = ({ conversationId, requestId }: EnvRequestDismissal) =>
  Boolean(conversationId && requestId);

const MISSING_REQUEST_ID: EnvRequestAnswer = {
  ...createIpcFailure('conversationId and requestId are required'),
  written: [],
  skipped: [],
};

/** Registers the handlers for the window's requests to the built-in browser. */
export function setupBrowserWorkspaceIpc(
  channels: ChannelRegistry,
  service: BrowserWorkspaceService,
  resolveLinkFavicon: (href: string) => Promise<string | null>,
): Unsubscribe {
  const { conversations, tabs, previews } = service;
  const { environment } = previews;
  const ipc = BROWSER_WORKSPACE_IPC;
  const cleanUps = new CleanUps();
  cleanUps.add(
    channels.handle(ipc.resolveForConversation, (_sender, request) =>
      request.conversationId
        ? respondWithConversation(conversations.resolveForConversation(request))
        : createIpcFailure('conversationId is required'),
    ),
    channels.handle(ipc.rebindConversationToProject, (_sender, request) => {
      const { conversationId, projectPath, expectedBoundProjectPath } = request;
      return [conversationId, projectPath, expectedBoundProjectPath].every(hasText)
        ? respondWithConversation(conversations.rebindConversationToProject(request))
        : createIpcFailure(
            'conversationId, projectPath, and expectedBoundProjectPath are required',
          );
    }),
    channels.handle(ipc.getState, async (_sender, workspaceId) =>
      workspaceId
        ? createStateAnswer(await service.getState(workspaceId))
        : createIpcFailure('workspaceId is required'),
    ),
    channels.handle(ipc.setVisible, async (_sender, { workspaceId, visible }) =>
      createStateAnswer(await tabs.setVisible(workspaceId, visible)),
    ),

    channels.handle(ipc.registerGuest, (sender, registration) =>
      isGuest(registration) && (isViewport(registration) || hasNoViewport(registration))
        ? respondWithState(service.registerGuest(registration, pageOf(sender)))
        : createIpcFailure('workspaceId, tabId, and a valid webContentsId are required'),
    ),
    channels.handle(ipc.unregisterGuest, (sender, registration) =>
      isGuest(registration)
        ? respondWithState(service.unregisterGuest(registration, pageOf(sender)))
        : createIpcFailure('workspaceId, tabId, and a valid webContentsId are required'),
    ),
    channels.handle(ipc.updateGuestViewport, (sender, viewport) =>
      isGuest(viewport) && isViewport(viewport)
        ? respond(service.updateGuestViewport(viewport, pageOf(sender)))
        : createIpcFailure(
            'workspaceId, tabId, webContentsId, viewportWidth, and viewportHeight are required',
          ),
    ),

    channels.handle(ipc.createTab, async (_sender, { workspaceId, url, activate }) =>
      createStateAnswer(await tabs.createTab(workspaceId, url, activate)),
    ),
    channels.handle(ipc.leaveTab, async (_sender, { workspaceId, tabId }) => ({
      stays: !(await tabs.leaveTab(workspaceId, tabId)),
    })),
    channels.handle(ipc.closeTab, (_sender, { workspaceId, tabId }) =>
      respondWithState(tabs.closeTab(workspaceId, tabId)),
    ),
    channels.handle(ipc.activateTab, async (_sender, { workspaceId, tabId }) =>
      createStateAnswer(await tabs.activateTab(workspaceId, tabId)),
    ),
    channels.handle(ipc.reorderTabs, (_sender, { workspaceId, tabIds }) =>
      workspaceId && Array.isArray(tabIds)
        ? respondWithState(tabs.reorderTabs(workspaceId, tabIds))
        : createIpcFailure('workspaceId and tabIds are required'),
    ),
    channels.handle(ipc.navigateTab, (_sender, { workspaceId, tabId, url }) =>
      respondWithState(tabs.navigateTab(workspaceId, tabId, url)),
    ),
    channels.handle(ipc.listWritten, () => service.listWritten()),
    channels.handle(ipc.goBack, async (_sender, { workspaceId, tabId }) => {
      await tabs.goBack(workspaceId, tabId);
      return succeeded;
    }),
    channels.handle(ipc.goForward, async (_sender, { workspaceId, tabId }) => {
      await tabs.goForward(workspaceId, tabId);
      return succeeded;
    }),
    channels.handle(ipc.refreshTab, (_sender, { workspaceId, tabId, isUnasked }) =>
      respond(tabs.refreshTab(workspaceId, tabId, isUnasked ? 'nobody' : 'user')),
    ),

    channels.handleSynchronous(
      BROWSER_MUTATION_AUTH_CHANNEL,
      ({ contents }, token) =>
        contents.kind === 'guest' && service.pageRuntime.authorize(contents, token),
    ),

    channels.handle(ipc.resolveLinkFavicon, async (_sender, href) => {
      const faviconUrl = hasText(href) ? await resolveLinkFavicon(href).catch(() => null) : null;
      return { success: faviconUrl !== null, faviconUrl };
    }),
    channels.handle(ipc.requestShellApproval, async (_sender, request) => {
      try {
        return { success: true, ...(await previews.requestShellApproval(request)) };
      } catch (error) {
        return createIpcFailure(messageOf(error) || 'Failed to approve shell command.');
      }
    }),
    channels.handle(
      ipc.updatePreviewConfig,
      (_sender, { workspaceId, config, shellApprovalToken }) =>
        respondWithState(previews.updatePreviewConfig(workspaceId, config, shellApprovalToken)),
    ),
    channels.handle(ipc.runPreview, (_sender, workspaceId) =>
      respondWithState(previews.runPreviewForUser(workspaceId)),
    ),
    channels.handle(ipc.deletePreviewConfig, async (_sender, workspaceId) =>
      createStateAnswer(await previews.deletePreviewConfig(workspaceId)),
    ),

    channels.handle(ipc.getPendingEnvRequest, async (_sender, conversationId) =>
      conversationId
        ? { success: true, request: await environment.getPendingEnvRequest(conversationId) }
        : createIpcFailure('conversationId is required'),
    ),
    channels.handle(ipc.listEnvRequests, async () => ({
      success: true,
      waiting: await environment.listWaiting(),
    })),
    channels.handle(ipc.getPendingEnvResumption, async (_sender, conversationId) =>
      conversationId
        ? { success: true, resumption: await environment.getPendingEnvResumption(conversationId) }
        : createIpcFailure('conversationId is required'),
    ),
    channels.handle(ipc.ackPendingEnvResumption, async (_sender, requestId) => {
      if (!requestId) return createIpcFailure('requestId is required');
      return (await environment.acknowledgePendingEnvResumption(requestId))
        ? succeeded
        : createIpcFailure('Pending env resumption does not match the request id.');
    }),
    channels.handle(ipc.submitPendingEnvRequest, (_sender, submission) =>
      hasRequestId(submission)
        ? environment.submitPendingEnvRequest(submission)
        : MISSING_REQUEST_ID,
    ),
    channels.handle(ipc.dismissPendingEnvRequest, (_sender, dismissal) =>
      hasRequestId(dismissal)
        ? environment.dismissPendingEnvRequest(dismissal)
        : MISSING_REQUEST_ID,
    ),

    channels.handle(ipc.listBusyConversations, async () => ({
      success: true,
      conversationIds: await service.listBusyConversations(),
    })),
    channels.handle(ipc.restConversation, (_sender, conversationId) =>
      conversationId
        ? respond(service.restConversation(conversationId))
        : createIpcFailure('conversationId is required'),
    ),
    channels.handle(ipc.teardownConversation, async (_sender, conversationId) => {
      if (!conversationId) return createIpcFailure('conversationId is required');
      await service.teardownConversation(conversationId);
      return succeeded;
    }),
    channels.handle(ipc.teardownProject, async (_sender, project) => {
      if (!project.projectId) return createIpcFailure('projectId is required');
      try {
        return { success: true, removedWorkspaceIds: await service.teardownProject(project) };
      } catch (error) {
        return createIpcFailure(messageOf(error));
      }
    }),
  );
  return cleanUps.run;
}
