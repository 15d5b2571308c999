import { join } from 'node:path';
import { CodexOAuthStore } from 'vostrel-sidecar-runtime/services/codex-oauth-store';
import { CleanUps } from '../../../base/common/clean-ups';
import { withDeadline } from '../../../base/common/deadline';
import { getErrorMessage } from '../../../base/common/message-of';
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
  createEmptyProviderCredentials,
  emptyMachineCredentialState,
} from '../backend/credentials/credential-records';
import type { GetRuntimeEnvironment } from '../backend/initialize-backend';
import { validateProviderKey } from '../backend/validate-provider-key';
import { CodexOAuthService, NO_CHATGPT_ACCOUNT } from '../codex-oauth/codex-oauth-service';
import { createAccountFilePathGetters } from '../credentials/account-paths';
import { setupApiKeyIpc } from '../credentials/api-key-channels';
import { createDetectedSignInStorage } from '../credentials/detected-sign-in-files';
import { setupMachineCredentialsIpc } from '../credentials/machine/machine-credential-channels';
import { MachineCredentials } from '../credentials/machine/machine-credentials';
import { createAgentEnvironmentGetter } from '../credentials/machine/sign-in-detection-environment';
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

/** How long to wait until the sign-ins on this computer have been detected. After that, an earlier result is used. */
const DETECTION_TIMEOUT_MS = 2000;

/** Returns whether all given detections have the same result, no matter when they took place. */
const isSameDetection = (...detections: (MachineCredentialDetection | null)[]): boolean => {
  const serialized = detections.map((detection) =>
    JSON.stringify(detection, (name, value) => (name === 'checked_at' ? undefined : value)),
  );
  return new Set(serialized).size === 1;
};

/** The account's API keys and provider sign-ins, which agents can use. */
export interface AccountCredentials {
  currentAccountId: () => string | null;
  store: ProviderCredentialStore;
  sessionCredentials: SessionCredentials;
  machineCredentials: MachineCredentials;
  codexOAuth: CodexOAuthService;
  openRouterOAuth: OpenRouterOAuthService;
  getRuntimeEnv: () => Promise<Environment>;
  /**
   * Must be called twice when the account changes: with the ID of the previous account, and then with that of the new
   * one. The ID is null if no user is signed in.
   */
  accountChanged: (accountId: string | null) => void;
  /**
   * Checks whether Claude Code and Codex are signed in on this computer. If that fails, returns the last saved result.
   */
  currentMachineDetectionState: (
    accountId: string,
    isRouting: boolean,
  ) => Promise<MachineCredentialDetection | null>;
  readMachineDetectionState: (accountId: string) => Promise<MachineCredentialDetection | null>;
  /** Returns the saved API key of a provider, or null if there is none. Rejects if the user is signed out. */
  getSavedProviderCredential: (provider: ProviderId) => Promise<string | null>;
  forRuntime: NonNullable<BackendConfig['credentials']>;
  /**
   * Sends changed credentials to the agent runtime, if it is running. After a failure, this is repeated later, so the
   * promise never rejects.
   */
  refreshRuntimeCredentials: (options?: { forceMachineRecheck: boolean }) => Promise<void>;
}

interface AccountCredentialNeeds {
  backendLifecycle: BackendLifecycle<Backend>;
  providerRuntimes: ProviderRuntimes;
  runtimeEnvironment: GetRuntimeEnvironment;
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
      // Does nothing while the runtime is still starting, because the runtime receives the credentials together with
      // its configuration.
      if (!backend?.isSidecarReady()) return;
      await backend.refreshCredentials({ ...options, retryOnFailure: true }).catch((error) => {
        console.warn(
          '[credentials] Could not send the changed credentials to the agents yet:',
          getErrorMessage(error),
        );
      });
    };
    const homeFolder = shell.application.homeFolder();
    const folders = createAccountFilePathGetters(homeFolder);
    const files = createDetectedSignInStorage(folders);
    const store = createProviderCredentialStore(folders, createSealedSecrets(shell.secrets));
    const openRouterModels = new OpenRouterModelAccess({
      discoverPaidAccess: (apiKey) => discoverOpenRouterPaidAccess(apiKey, env),
      onChanged(apiKey, availableModelIds) {
        const accountId = currentAccountId();
        if (accountId) {
          store
            .saveAvailableModels(accountId, 'openrouter', apiKey, availableModelIds)
            .catch((error) => {
              console.warn(
                '[credentials] Could not save whether OpenRouter’s models are available:',
                getErrorMessage(error),
              );
            });
        }
        void refreshRuntimeCredentials({ forceMachineRecheck: false });
      },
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
    const getRuntimeEnv = createAgentEnvironmentGetter(
      services.providerRuntimes.setup,
      async () => ({
        ...(await services.runtimeEnvironment()),
        [SETTING.chatGptUrl]: env[SETTING.chatGptUrl],
        [SETTING.codexOAuthClientId]: env[SETTING.codexOAuthClientId],
      }),
    );
    const detectOrReadSaved = async (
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
        detectOrReadSaved(accountId, (runtimeEnv) =>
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
        // Falls back to the last known result if detection is slow. Otherwise, the agent runtime would have to wait for
        // its API keys.
        async detectMachineCredentials(force) {
          const accountId = currentAccountId();
          const detection = detectOrReadSaved(accountId, (runtimeEnv) =>
            machineCredentials.getMachineCredentials(accountId, runtimeEnv, force),
          );
          const detectionWithTimeout = withDeadline(
            () => detection,
            DETECTION_TIMEOUT_MS,
            'Checking whether Claude Code and Codex are signed in took too long. Using the last known result.',
          );
          const result = await detectionWithTimeout.catch(async () => {
            const saved = accountId ? await files.readMachineDetectionState(accountId) : null;
            void detection.then((laterDetection) => {
              if (isSameDetection(laterDetection, saved)) return;
              return refreshRuntimeCredentials({ forceMachineRecheck: false });
            });
            return saved;
          });
          return result ?? emptyMachineCredentialState();
        },
        getLocalProviderCredentialSnapshot: async () => {
          const accountId = currentAccountId();
          return accountId
            ? sessionCredentials.getCheckedSnapshot(accountId)
            : createEmptyProviderCredentials();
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

/** Handles the window's requests to connect ChatGPT and OpenRouter accounts. */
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
