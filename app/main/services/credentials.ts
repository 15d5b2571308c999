import { join } from 'node:path';
import { CodexOAuthStore } from 'vostrel-sidecar-runtime/services/codex-oauth-store';
import { CleanUps } from '../../../base/common/clean-ups';
import { withDeadline } from '../../../base/common/deadline';
import { messageOf } from '../../../base/common/message-of';
import { type Environment, SETTING } from '../../../base/common/setting-names';
import { resolveAccountId } from '../../shared/access-token';
import {
  credentialChannels,
  type MachineCredentialDetection,
  type ProviderId,
} from '../../shared/channels/credentials';
import type { Unsubscribe } from '../../shell';
import type { Backend, BackendConfig } from '../backend/backend';
import type { BackendLifecycle } from '../backend/backend-lifecycle';
import {
  emptyMachineCredentialState,
  emptyProviderSnapshot,
} from '../backend/credentials/credential-records';
import type { RuntimeEnvironment } from '../backend/initialize-backend';
import { validateProviderKey } from '../backend/validate-provider-key';
import { CodexOAuthService, NO_CHATGPT_ACCOUNT } from '../codex-oauth/codex-oauth-service';
import { createAccountFolders } from '../credentials/account-folders';
import { setupApiKeyIpc } from '../credentials/api-key-channels';
import { setupMachineCredentialsIpc } from '../credentials/machine/machine-credential-channels';
import { MachineCredentials } from '../credentials/machine/machine-credentials';
import { createRuntimeCredentialEnvironment } from '../credentials/machine/runtime-credential-environment';
import { createMachineStateFiles } from '../credentials/machine-state-files';
import {
  createProviderCredentialStore,
  type ProviderCredentialStore,
} from '../credentials/provider-credential-store';
import { setupProviderSignInIpc } from '../credentials/provider-sign-in-channels';
import { createSealedSecrets } from '../credentials/sealed-secrets';
import { SessionCredentials } from '../credentials/session-credentials';
import { setupTrustedRuntimeRequestForwarding } from '../credentials/trusted-request-forwarding';
import { OpenRouterModelAccess } from '../openrouter-oauth/openrouter-model-access';
import {
  NO_OPENROUTER_ACCOUNT,
  OpenRouterOAuthService,
} from '../openrouter-oauth/openrouter-oauth-service';
import { discoverOpenRouterPaidAccess } from '../openrouter-oauth/paid-access';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import type { ProviderRuntimes } from './provider-runtimes';
import type { Service } from './service';

/** The agents' programs are asked for their sign-ins, and some take their time. */
const DETECTION_PATIENCE_MS = 2000;

/** Whether two detections say the same, whenever that was. */
const isSameDetection = (...detections: (MachineCredentialDetection | null)[]): boolean => {
  const said = detections.map((detection) =>
    JSON.stringify(detection, (name, value) => (name === 'checked_at' ? undefined : value)),
  );
  return new Set(said).size === 1;
};

/** With what the user's agents can be paid, as far as this computer knows. */
export interface AccountCredentials {
  currentAccountId: () => string | null;
  store: ProviderCredentialStore;
  sessionCredentials: SessionCredentials;
  machineCredentials: MachineCredentials;
  codexOAuth: CodexOAuthService;
  openRouterOAuth: OpenRouterOAuthService;
  getRuntimeEnv: () => Promise<Environment>;
  /** Called for the account that was and for the one that is; null is nobody. */
  accountChanged: (accountId: string | null) => void;
  /** What was found last stands in for a detection that fails. */
  currentMachineDetectionState: (
    accountId: string,
    isRouting: boolean,
  ) => Promise<MachineCredentialDetection | null>;
  readMachineDetectionState: (accountId: string) => Promise<MachineCredentialDetection | null>;
  /** Fails when nobody is signed in. */
  getSavedProviderCredential: (provider: ProviderId) => Promise<string | null>;
  /** What the link to the agent runtime asks for. */
  forRuntime: NonNullable<BackendConfig['credentials']>;
  /**
   * Brings a change to the agent runtime, when there is one. The change stands whatever becomes of that:
   * a delivery that fails is tried again.
   */
  refreshRuntimeCredentials: (options?: { forceMachineRecheck: boolean }) => Promise<void>;
}

interface AccountCredentialNeeds {
  backendLifecycle: BackendLifecycle<Backend>;
  providerRuntimes: ProviderRuntimes;
  runtimeEnvironment: RuntimeEnvironment;
  sessionSupervisor: DesktopSessionSupervisor;
}

export const accountCredentials: Service<AccountCredentials, AccountCredentialNeeds> = {
  create({ shell, env, userDataPath }, services) {
    const { openUrl } = shell.opener;
    const currentAccountId = () => resolveAccountId(services.sessionSupervisor.getAccessToken());
    const refreshRuntimeCredentials: AccountCredentials['refreshRuntimeCredentials'] = async (
      options,
    ) => {
      const backend = services.backendLifecycle.current();
      // A runtime that is only starting gets them with its configuration.
      if (!backend?.isSidecarReady()) return;
      await backend.refreshCredentials({ ...options, retryOnFailure: true }).catch((error) => {
        console.warn('[credentials] The agents get the change later:', messageOf(error));
      });
    };
    const homeFolder = shell.application.homeFolder();
    const folders = createAccountFolders(homeFolder);
    const files = createMachineStateFiles(folders);
    const store = createProviderCredentialStore(folders, createSealedSecrets(shell.secrets));
    const openRouterModels = new OpenRouterModelAccess({
      discoverPaidAccess: (apiKey) => discoverOpenRouterPaidAccess(apiKey, env),
      onChanged: () => void refreshRuntimeCredentials({ forceMachineRecheck: false }),
    });
    const sessionCredentials = new SessionCredentials(store, openRouterModels);
    const machineCredentials = new MachineCredentials(homeFolder, files);
    const codexOAuth = new CodexOAuthService(
      new CodexOAuthStore(join(userDataPath, 'codex-oauth')),
      openUrl,
      env,
    );
    const openRouterOAuth = new OpenRouterOAuthService({
      store,
      openUrl,
      env,
      discoverPaidAccess: (apiKey) => openRouterModels.check(apiKey),
      validateCredential: (apiKey) => {
        const backend = services.backendLifecycle.current();
        return validateProviderKey(backend, 'openrouter', apiKey, 'openrouter-oauth-validation');
      },
    });
    const getRuntimeEnv = createRuntimeCredentialEnvironment(
      services.providerRuntimes.setup,
      async () => ({
        ...(await services.runtimeEnvironment()),
        [SETTING.chatGptUrl]: env[SETTING.chatGptUrl],
        [SETTING.codexOAuthClientId]: env[SETTING.codexOAuthClientId],
      }),
    );
    const detectOrRemember = async (
      accountId: string | null,
      detect: (env: Environment) => Promise<MachineCredentialDetection>,
    ) => {
      try {
        return await detect(await getRuntimeEnv());
      } catch (error) {
        console.warn(
          '[credentials] Could not refresh machine detection; sending the saved state.',
          error,
        );
        return accountId ? files.readMachineDetectionState(accountId) : null;
      }
    };
    return {
      currentAccountId,
      store,
      sessionCredentials,
      machineCredentials,
      codexOAuth,
      openRouterOAuth,
      getRuntimeEnv,
      accountChanged(accountId) {
        sessionCredentials.invalidateSessionCredentialCache(accountId);
        if (accountId === null) return;
        codexOAuth.cancel(accountId);
        openRouterOAuth.cancel(accountId);
      },
      currentMachineDetectionState: (accountId, isRouting) =>
        detectOrRemember(accountId, (runtimeEnv) =>
          isRouting
            ? machineCredentials.getRoutingMachineCredentials(accountId, runtimeEnv)
            : machineCredentials.getMachineCredentials(accountId, runtimeEnv),
        ),
      readMachineDetectionState: files.readMachineDetectionState,
      refreshRuntimeCredentials,
      async getSavedProviderCredential(provider) {
        const accountId = currentAccountId();
        if (!accountId) throw new Error('Authentication required');
        const { credentials } = await sessionCredentials.getSessionCredentialSnapshot(accountId);
        return credentials[provider]?.api_key ?? null;
      },
      forRuntime: {
        // Keys reach the runtime also when nothing can be found out about this computer, or not soon.
        async detectMachineCredentials(force) {
          const accountId = currentAccountId();
          const detection = detectOrRemember(accountId, (runtimeEnv) =>
            machineCredentials.getMachineCredentials(accountId, runtimeEnv, force),
          );
          const soon = withDeadline(() => detection, DETECTION_PATIENCE_MS, 'Still looking.');
          const found = await soon.catch(async () => {
            const saved = accountId ? await files.readMachineDetectionState(accountId) : null;
            void detection.then((late) => {
              if (isSameDetection(late, saved)) return;
              return refreshRuntimeCredentials({ forceMachineRecheck: false });
            });
            return saved;
          });
          return found ?? emptyMachineCredentialState();
        },
        getLocalProviderCredentialSnapshot: async () => {
          const accountId = currentAccountId();
          return accountId
            ? sessionCredentials.getCheckedSnapshot(accountId)
            : emptyProviderSnapshot();
        },
        writeMachineCacheState: files.writeMachineCacheState,
      },
    };
  },
};

export const credentialRequests: Service<
  Unsubscribe,
  AccountCredentialNeeds & { accountCredentials: AccountCredentials }
> = {
  create({ shell, apiBaseUrl, env }, services) {
    const { accountCredentials, backendLifecycle, sessionSupervisor } = services;
    const { getAccessToken } = sessionSupervisor;

    const cleanUps = new CleanUps();
    cleanUps.add(
      setupApiKeyIpc(shell.channels, { getAccessToken, ...accountCredentials }),
      setupMachineCredentialsIpc(shell.channels, { getAccessToken, ...accountCredentials }),
      setupTrustedRuntimeRequestForwarding(shell.sessions.window, apiBaseUrl, env, {
        getAccessToken,
        getRuntimeId: () =>
          backendLifecycle.current()?.getRuntimeSessionIdentity()?.runtimeId ?? null,
        ...accountCredentials,
      }),
    );
    return cleanUps.run;
  },
  close: (cleanUp) => cleanUp(),
};

/** The ChatGPT and OpenRouter accounts that the user connects. */
export const providerSignInRequests: Service<
  Unsubscribe,
  { accountCredentials: AccountCredentials }
> = {
  create({ shell }, { accountCredentials }) {
    const { codexOAuth, openRouterOAuth, currentAccountId, refreshRuntimeCredentials } =
      accountCredentials;
    const cleanUps = new CleanUps();
    cleanUps.add(
      setupProviderSignInIpc(shell.channels, credentialChannels.codexOAuth, {
        signIn: 'Codex OAuth',
        getAccountId: currentAccountId,
        service: codexOAuth,
        readStatus: (accountId) => codexOAuth.status(accountId),
        notConnected: NO_CHATGPT_ACCOUNT,
        // This is among what a detection depends on: the next one looks anew by itself.
        onChanged: () => refreshRuntimeCredentials({ forceMachineRecheck: false }),
      }),
      setupProviderSignInIpc(shell.channels, credentialChannels.openRouterOAuth, {
        signIn: 'OpenRouter OAuth',
        getAccountId: currentAccountId,
        service: openRouterOAuth,
        readStatus: (accountId) => openRouterOAuth.checkedStatus(accountId),
        notConnected: NO_OPENROUTER_ACCOUNT,
        async onChanged(accountId) {
          await accountCredentials.sessionCredentials.reload(accountId);
          await refreshRuntimeCredentials();
        },
      }),
    );
    return cleanUps.run;
  },
  close: (cleanUp) => cleanUp(),
};
