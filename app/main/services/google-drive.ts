/*
 * Offers Google Drive to the agent as a group of tools, and to the renderer over IPC. A tool call
 * goes through the adapter, which asks for approval with the chat that the call belongs to. The
 * tool definitions depend on the account: they are listed only if the credential store has a
 * connection for it. Because that answer can change while the app runs, the IPC service also
 * passes on a callback that refreshes the backend's tool catalog.
 */
import { resolveAccountId } from '../../shared/access-token';
import type { Unsubscribe } from '../../shell';
import type { Backend } from '../backend/backend';
import type { BackendLifecycle } from '../backend/backend-lifecycle';
import type { DesktopToolGroup } from '../backend/desktop-tools';
import type { PermissionPrompts } from '../backend/permission-prompts';
import { createSealedSecrets } from '../credentials/sealed-secrets';
import { setupGoogleDriveIpc } from '../google-drive/google-drive-channels';
import { GoogleDriveCredentialStore } from '../google-drive/google-drive-credential-store';
import { GoogleDriveService } from '../google-drive/google-drive-service';
import { GoogleDriveToolAdapter } from '../google-drive/google-drive-tool-adapter';
import { createGoogleDriveToolDefinitions } from '../google-drive/google-drive-tools';
import { requestGoogleDriveToolApproval } from '../google-drive/request-drive-approval';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import type { Service } from './service';

export interface GoogleDrive {
  service: GoogleDriveService;
  tools: DesktopToolGroup;
}

/** Returns whether the account is connected to Google Drive; false if the store can't be read. */
export const hasGoogleDriveConnectionForAccount = async (
  store: Pick<GoogleDriveCredentialStore, 'listMetadata'>,
  accountId: string | null,
): Promise<boolean> => {
  // A missing or blank id, such as null or two spaces, gives false before the store is read.
  if (!accountId?.trim()) return false;
  // The second handler turns a failed read into false, so that `definitions` below resolves to an
  // empty list and does not reject.
  return store.listMetadata(accountId).then(
    (connections) => connections.length > 0,
    () => false,
  );
};

export const googleDrive: Service<
  GoogleDrive,
  { permissions: PermissionPrompts; sessionSupervisor: DesktopSessionSupervisor }
> = {
  create({ shell, env, userDataPath }, services) {
    const { broker, toolCallConversationOwners } = services.permissions;
    const getVostrelAccountId = () => resolveAccountId(services.sessionSupervisor.getAccessToken());
    const store = new GoogleDriveCredentialStore(userDataPath, createSealedSecrets(shell.secrets));
    const service = new GoogleDriveService({
      store,
      getVostrelAccountId,
      env,
      openUrl: shell.opener.openUrl,
    });
    const adapter = new GoogleDriveToolAdapter(service, (request, context) => {
      const { requestId, signal } = context;
      // Uses `||`, not `??`, so an empty id in the context also falls back to the chat recorded
      // for this tool call.
      const conversationId =
        context.conversationId || toolCallConversationOwners.get(request.toolCallId);
      const options = { service, broker, requestId, conversationId, signal };
      return requestGoogleDriveToolApproval(request, options);
    });
    return {
      service,
      tools: {
        // The account and its connections are checked on every call. After an account change, the
        // next call gives the list for the new account, and `[]` if that one has no connection.
        definitions: async () =>
          (await hasGoogleDriveConnectionForAccount(store, getVostrelAccountId()))
            ? createGoogleDriveToolDefinitions()
            : [],
        execute: adapter.execute,
      },
    };
  },
};

export const googleDriveRequests: Service<
  Unsubscribe,
  { backendLifecycle: BackendLifecycle<Backend>; googleDrive: GoogleDrive }
> = {
  create: ({ shell }, { backendLifecycle, googleDrive }) =>
    setupGoogleDriveIpc(shell.channels, googleDrive.service, async (reason) => {
      // Without a backend, or with one that isn't ready, the refresh is skipped without an error
      // and is not queued for later.
      const backend = backendLifecycle.current();
      if (backend?.isReady()) await backend.refreshToolCatalog(reason);
    }),
  close: (cleanUp) => cleanUp(),
};
