/*
 * Gives agents, and the application itself, access to repositories with the same programs,
 * certificate lookup and runtime proof. For agents, a tool call is resolved to the conversation's
 * folder, the project is pushed to Vostrel Git if needed, the command runs on a shared host, and
 * merged work is pulled afterwards. For the application, `repositorySessions` installs a resolver
 * that starts from a folder instead of a conversation. It borrows the `programs` of
 * `agentRepositories`, so that service must be created first.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { ActorRepositoryHost } from 'vostrel-sidecar-runtime/repository/actor-repository-host';
import { connectRepositoryApplication } from 'vostrel-sidecar-runtime/repository/connect-repository-client';
import { createGitHubCliTransport } from 'vostrel-sidecar-runtime/repository/gh/transport';
import type { RepositoryHostOptions } from 'vostrel-sidecar-runtime/repository/repository-host';
import {
  executeRepositoryTool,
  type RepositoryToolPayload,
} from 'vostrel-sidecar-runtime/repository/repository-tool';
import { resolvedGitPath } from '../../../base/node/git';
import type { ForgeCustodyClient } from '../../features/project-source/main/custody/forge-custody-client';
import type { GetManagedGitConnection } from '../../features/project-source/main/custody/managed-connection';
import { setRepositoryApplicationResolver } from '../../features/project-source/main/custody/repository-application';
import { desktopRepositoryApplicationResolver } from '../../features/project-source/main/custody/repository-session';
import type { HostOperationRouter } from '../../features/project-source/main/host-actions/host-operation-router';
import { runAgentCommandAndPullIfMerged } from '../../features/project-source/main/merged-work/agent-merge';
import { pushProjectToVostrelGitIfNeeded } from '../../features/project-source/main/pull-requests/prepare-for-agent-command';
import type { PullRequestService } from '../../features/project-source/main/workspace/observation/pull-requests';
import { resolveAccountId } from '../../shared/access-token';
import type { Unsubscribe } from '../../shell';
import type { Backend } from '../backend/backend';
import type { BackendLifecycle } from '../backend/backend-lifecycle';
import type { DesktopToolGroup } from '../backend/desktop-tools';
import { accessTokenForRequest } from '../session/access-token-for-request';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import { getBuildFolder } from './build-folder';
import { createCommitIdentityResolver } from './git-identity';
import type { GitHub } from './github';
import type { ProjectClient } from './project-client';
import { createProjectConnector } from './project-connection';
import type { ProjectRootServices } from './projects';
import type { Service, StartupContext } from './service';

/**
 * `projectCalls` and `managedGitConnection` aren't read directly below, but
 * `createProjectConnector` receives the whole object and uses both.
 */
interface Needs extends ProjectRootServices {
  backendLifecycle: BackendLifecycle<Backend>;
  custodyClient: ForgeCustodyClient;
  github: GitHub;
  hostOperations: HostOperationRouter;
  projectCalls: ProjectClient;
  pullRequests: PullRequestService;
  managedGitConnection: GetManagedGitConnection;
  sessionSupervisor: DesktopSessionSupervisor;
}

/**
 * Leaves out `getRoot`, which depends on a conversation, so that the same value also suits the
 * application's own sessions.
 */
type RepositoryPrograms = Omit<RepositoryHostOptions, 'backendCall' | 'getRoot' | 'runGit'>;

/**
 * Returns the paths of the programs that access repositories, and a function that finds the certificate for Vostrel
 * Git.
 */
function getRepositoryPrograms(
  context: StartupContext,
  services: Pick<Needs, 'custodyClient'>,
): RepositoryPrograms {
  const folder = getBuildFolder(context);
  return {
    helperProgramPath: join(folder, 'vostrel-sidecar-runtime/credential-helper.js'),
    gitPath: resolvedGitPath,
    githubTransport: createGitHubCliTransport({
      resourceRoot: folder,
      executablePath: join(folder, 'bin/gh'),
      gitPath: resolvedGitPath,
    }),
    // Returns undefined for an address outside Vostrel Git, and also if the capability has no
    // certificate or no base address. The file is read at each call, so a replaced certificate is
    // picked up.
    async certificateOf(url) {
      const { pushBaseUrl, certificate } = await services.custodyClient.currentCapability();
      // The added slash makes the match end at a whole path segment. If the base ends in `/git`,
      // an address that continues as `/git/team` matches, but one that continues as `/gitother`
      // doesn't.
      const isVostrelGit = certificate && pushBaseUrl && url.startsWith(`${pushBaseUrl}/`);
      return isVostrelGit ? readFile(certificate, 'utf8') : undefined;
    },
  };
}

/** Returns a proof of the agent runtime's identity for the cloud service, or null if the runtime isn't ready. */
async function readRuntimeProofIfReady({ backendLifecycle }: Pick<Needs, 'backendLifecycle'>) {
  // No backend, no client and a client that is still starting all lead to null. If a ready client
  // fails to produce the proof, the error reaches the caller.
  const client = backendLifecycle.current()?.getSidecarClient();
  return client?.isReady() ? client.getRepositoryRuntimeProof() : null;
}

/**
 * Returns null if the checkout belongs to no known project; a failed lookup still rejects. Both
 * the preparation of agent commands and the application's sessions use it.
 */
const findProjectId = async (checkout: string, { github }: Pick<Needs, 'github'>) =>
  (await github.credentials.projectForCheckout(checkout))?.id ?? null;

export interface AgentRepositories {
  host: ActorRepositoryHost;
  /**
   * Runs the agents' repository commands. This group contains only the functions that run the tools, because the agent
   * runtime already contains their definitions.
   */
  tools: DesktopToolGroup;
  /**
   * Exposed so that `repositorySessions` can use the same programs without working out their paths
   * again.
   */
  programs: RepositoryPrograms;
}

/** Gives agents access to the repositories of their conversations. */
export const agentRepositories: Service<AgentRepositories, Needs> = {
  create(context, services) {
    const programs = getRepositoryPrograms(context, services);
    const host = new ActorRepositoryHost({
      ...programs,
      apiBaseUrl: context.apiBaseUrl,
      getAccessToken: () => accessTokenForRequest(services.sessionSupervisor),
      getRuntimeProof: () => readRuntimeProofIfReady(services),
      // Uses the same lookup as `execute` below, so the host and the tool agree on the
      // conversation's folder.
      getRoot: (conversationId) => services.hostOperations.folderOf(conversationId),
    });
    // Lets the preparation step find the checkout's project and connect it. `connect` rejects if
    // the project is stored on GitHub.
    const preparation = {
      projectId: (checkout: string) => findProjectId(checkout, services),
      connect: createProjectConnector(services),
    };
    return {
      host,
      programs,
      tools: {
        definitions: () => [],
        // Returns null for a call that isn't about repositories. The order of the other steps
        // matters: the conversation and folder are checked before anything is pushed, and the push
        // comes before the command, which may depend on the pushed commits.
        async execute({ toolCallId, params }, { conversationId, signal }) {
          if (params?.$case !== 'repository') return null;
          // A missing payload becomes an empty one, which has neither `args` nor `git_push`, so
          // nothing is pushed for it.
          const { payload = {} } = params.repository;
          // This ID comes from the context of the call. The `conversationId` inside
          // `params.repository` isn't used, so it has no influence on which folder is chosen.
          if (!conversationId) {
            throw new Error('The bound repository conversation is unavailable.');
          }
          // A release needs no folder, so it also works in a chat without a checkout.
          const root = payload.git_release
            ? ''
            : await services.hostOperations.folderOf(conversationId);
          // Compares with null because `!root` would also reject the empty root of a release.
          if (root === null) throw new Error('The bound repository checkout is unavailable.');
          // A payload with only `merged` or `git_release` skips this step.
          if (payload.args || payload.git_push)
            await pushProjectToVostrelGitIfNeeded(root, payload.args, preparation);
          // Stops before a connection is opened if the call has been canceled.
          signal.throwIfAborted();
          // Wrapped in a function so that `runAgentCommandAndPullIfMerged` can decide when the
          // command starts and act on its outcome.
          const run = () =>
            executeRepositoryTool(host, {
              root,
              conversationId,
              toolCallId,
              signal,
              resolveIdentity: createCommitIdentityResolver(services),
              payload: payload as RepositoryToolPayload,
            });
          const { merged, args } = payload as RepositoryToolPayload;
          // Describes a `merged` payload as the matching GitHub CLI command, so that the wrapper
          // sees a merge in either form: `['12', '--squash']` becomes `['pr', 'merge', '12',
          // '--squash']`. This only informs the wrapper; `run` still sends the original payload.
          const commandLine = merged ? { argv: ['pr', 'merge', ...merged] } : args;
          return runAgentCommandAndPullIfMerged(root, commandLine, run, services.pullRequests);
        },
      },
    };
  },
  // The host lives as long as this service and is shared by its tool calls, so it is disposed of
  // only here.
  close: ({ host }) => host.dispose(),
};

/**
 * Lets the application itself access repositories, for example to list pull requests. Agents use `agentRepositories`.
 */
export const repositorySessions: Service<
  Unsubscribe,
  Needs & { agentRepositories: AgentRepositories }
> = {
  // The resolver is installed for the whole application instead of being handed to its users. The
  // value of this service is the function that uninstalls it.
  create(context, services) {
    const { sessionSupervisor } = services;
    return setRepositoryApplicationResolver(
      desktopRepositoryApplicationResolver({
        apiBaseUrl: context.apiBaseUrl,
        // Reads the token at hand without renewing it, because it only serves to determine the
        // account. Requests use `getAccessToken` below, which may have to wait for a renewal.
        getAccountId: () => resolveAccountId(sessionSupervisor.getAccessToken()),
        getAccessToken: () => accessTokenForRequest(sessionSupervisor),
        getRuntimeProof: () => readRuntimeProofIfReady(services),
        projectId: (root) => findProjectId(root, services),
        connectRepositoryApplication,
        host: services.agentRepositories.programs,
      }),
    );
  },
  close: (uninstall) => uninstall(),
};
