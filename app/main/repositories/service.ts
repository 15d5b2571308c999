import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { ActorRepositoryHost } from 'vostrel-sidecar-runtime/repository/actor-repository-host';
import { createGitHubCliTransport } from 'vostrel-sidecar-runtime/repository/github-cli';
import { connectRepositoryApplication } from 'vostrel-sidecar-runtime/repository/repository-application';
import type { RepositoryHostOptions } from 'vostrel-sidecar-runtime/repository/repository-host';
import {
  executeRepositoryTool,
  type RepositoryToolPayload,
} from 'vostrel-sidecar-runtime/repository/repository-tool';
import { resolvedGitPath } from '../../../base/node/git';
import type { ForgeCustodyClient } from '../../features/project-source/main/custody/forge-custody-client';
import type { HostOperationRouter } from '../../features/project-source/main/host-actions/host-operation-router';
import { setRepositoryApplicationResolver } from '../../features/project-source/main/host-actions/repository-application';
import { desktopRepositoryApplicationResolver } from '../../features/project-source/main/host-actions/repository-session';
import { followAgentMerge } from '../../features/project-source/main/merged-work/follow-agent-merge';
import type { PullRequests } from '../../features/project-source/main/workspace/observation/pull-requests';
import { resolveAccountId } from '../../shared/access-token';
import type { Unsubscribe } from '../../shell';
import type { Backend } from '../backend/backend';
import type { BackendLifecycle } from '../backend/backend-lifecycle';
import type { DesktopToolGroup } from '../backend/desktop-tools';
import type { GitHub } from '../github/service';
import { accessTokenForRequest } from '../session/access-token-for-request';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import { builtFolderOf } from '../start/built-folder';
import type { Service, StartupContext } from '../start/service';

interface Needs {
  backendLifecycle: BackendLifecycle<Backend>;
  custodyClient: ForgeCustodyClient;
  hostOperations: HostOperationRouter;
  pullRequests: PullRequests;
  sessionSupervisor: DesktopSessionSupervisor;
}

/** What both the agents and the application itself reach repositories with. */
function programsFor(
  context: StartupContext,
  services: Pick<Needs, 'custodyClient'>,
): Omit<RepositoryHostOptions, 'backendCall' | 'getRoot' | 'runGit'> {
  const folder = builtFolderOf(context);
  return {
    helperProgramPath: join(folder, 'vostrel-sidecar-runtime/credential-helper.js'),
    gitPath: resolvedGitPath,
    githubTransport: createGitHubCliTransport({
      resourceRoot: folder,
      executablePath: join(folder, 'bin/gh'),
      gitPath: resolvedGitPath,
    }),
    async certificateOf(url) {
      const { pushBaseUrl, certificate } = await services.custodyClient.currentCapability();
      const isItsOwn = certificate && pushBaseUrl && url.startsWith(`${pushBaseUrl}/`);
      return isItsOwn ? readFile(certificate, 'utf8') : undefined;
    },
  };
}

/** Null while the agent runtime is not ready: whoever asks does without it. */
async function proofOf({ backendLifecycle }: Pick<Needs, 'backendLifecycle'>) {
  const client = backendLifecycle.current()?.getSidecarClient();
  return client?.isReady() ? client.getRepositoryRuntimeProof() : null;
}

export interface AgentRepositories {
  host: ActorRepositoryHost;
  /** No model is told of it by the application: the agent runtime has a tool of its own. */
  tools: DesktopToolGroup;
}

/** The agents' way to the repositories of their conversations. */
export const agentRepositories: Service<AgentRepositories, Needs> = {
  create(context, services) {
    const host = new ActorRepositoryHost({
      ...programsFor(context, services),
      apiBaseUrl: context.apiBaseUrl,
      getAccessToken: () => accessTokenForRequest(services.sessionSupervisor),
      getRuntimeProof: () => proofOf(services),
      getRoot: (conversationId) => services.hostOperations.folderOf(conversationId),
    });
    return {
      host,
      tools: {
        definitions: () => [],
        async execute({ toolCallId, params }, { signal }) {
          if (params?.$case !== 'repository') return null;
          const { conversationId, payload = {} } = params.repository;
          const root = (await services.hostOperations.folderOf(conversationId)) ?? '';
          const result = await executeRepositoryTool(host, {
            ...{ root, conversationId, toolCallId, signal },
            payload: payload as RepositoryToolPayload,
          });
          return followAgentMerge(root, payload.args, result, services.pullRequests);
        },
      },
    };
  },
  close: ({ host }) => host.dispose(),
};

/** The application's own way to the repositories of the account's projects. */
export const repositorySessions: Service<Unsubscribe, Needs & { github: GitHub }> = {
  create(context, services) {
    const { sessionSupervisor, github } = services;
    return setRepositoryApplicationResolver(
      desktopRepositoryApplicationResolver({
        apiBaseUrl: context.apiBaseUrl,
        getAccountId: () => resolveAccountId(sessionSupervisor.getAccessToken()),
        getAccessToken: () => accessTokenForRequest(sessionSupervisor),
        getRuntimeProof: () => proofOf(services),
        projectId: async (root) => (await github.credentials.projectForCheckout(root))?.id ?? null,
        connectRepositoryApplication,
        host: programsFor(context, services),
      }),
    );
  },
  close: (uninstall) => uninstall(),
};
