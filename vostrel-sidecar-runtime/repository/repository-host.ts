import { realpath } from 'node:fs/promises';
import { HostActionActorRole } from '../proto/generated/vostrel/host_action';
import type { GitHubCliTransport } from './gh/transport';
import { GitHubRepositoryAdapter } from './github/adapter';
import { GitHubRepositoryHttp } from './github/http';
import { GitHubRepositoryPolicy } from './github/merge-policy';
import { ForgeRepositoryAdapter } from './managed/adapter';
import { createVostrelGitClient } from './managed/vostrel-git-client';
import type { GitUrlAndEnvironment } from './repository-client';
import {
  getRepositoryName,
  isOnGitHub,
  type RepositoryContext,
  readContext,
} from './repository-context';
import { RepositoryFailure } from './repository-failure';
import {
  type CredentialKind,
  RepositorySession,
  type RequestFromCloud,
} from './repository-session';
import type { RunGit } from './verify-checkout';

interface RepositoryCommandIdentity {
  origin_runtime_id?: unknown;
  runtime_generation?: unknown;
  process_epoch?: unknown;
  command_id?: unknown;
  assistant_message_id?: unknown;
}

export interface RepositoryPayload extends RepositoryCommandIdentity {
  /**
   * The repository to which the cloud service is expected to give access. If the cloud service names another
   * repository, the operation fails.
   */
  repository_context?: unknown;
}

/** The chat for which a repository is accessed, and the signal that cancels the operation. */
export interface RepositoryRequest {
  conversationId: string;
  signal?: AbortSignal;
  /**
   * The role of the user who has requested the operation. Undefined for operations that collaborators can't request.
   */
  actorRole?: HostActionActorRole;
}

export interface RepositoryHostOptions {
  backendCall: (payload: RepositoryPayload, request: RepositoryRequest) => RequestFromCloud;
  /** Returns the folder in which the chat currently works. */
  getRoot: (conversationId: string) => Promise<string | null>;
  /** The path of the program that git runs to get a credential. */
  helperProgramPath: string;
  githubTransport: GitHubCliTransport;
  gitPath: string;
  runGit: RunGit;
  /** Returns the certificate of this URL's host if the system doesn't trust the host by default. */
  certificateOf: (url: string) => Promise<string | undefined>;
}

type Provider =
  | { http: GitHubRepositoryHttp; adapter: GitHubRepositoryAdapter }
  /** `http` is null for repositories on Vostrel Git, which need no connection to GitHub. */
  | { http: null; adapter: ForgeRepositoryAdapter };

export type RepositoryConnection = Provider & {
  role: string;
  managedTransport: (url: string) => Promise<GitUrlAndEnvironment>;
  environment: () => Promise<NodeJS.ProcessEnv>;
};

const MOST_SESSIONS = 512;
const OPERATION_TIMEOUT_MS = 60_000;

interface OpenSession {
  owner: string;
  session: RepositorySession;
  /** The session's latest request. Its data is sent to the cloud service whenever a new credential is needed. */
  latest: { payload: RepositoryPayload; request: RepositoryRequest };
}

const identityOf = ({
  origin_runtime_id,
  runtime_generation,
  process_epoch,
  command_id,
  assistant_message_id,
}: RepositoryPayload): RepositoryCommandIdentity => ({
  origin_runtime_id,
  runtime_generation,
  process_epoch,
  command_id,
  assistant_message_id,
});

export const getCommandKey = (
  payload: RepositoryPayload,
  { conversationId }: RepositoryRequest,
): string => JSON.stringify([conversationId, identityOf(payload)]);

/** Opens repository sessions for checkouts. Each session belongs to one command of an agent. */
export class RepositoryHost {
  private readonly sessions = new Map<string, OpenSession>();

  constructor(protected readonly options: RepositoryHostOptions) {}

  async connect(
    root: string,
    payload: RepositoryPayload,
    request: RepositoryRequest,
    kind: CredentialKind = 'api',
  ): Promise<RepositoryConnection> {
    const session = await this.open(root, payload, request);
    const context = session.descriptor;
    const isFromCollaborator = request.actorRole === HostActionActorRole.COLLABORATOR;
    return {
      ...(await this.createProvider(session, context, kind, request.signal)),
      role: isFromCollaborator ? 'collaborator' : (context.role ?? ''),
      managedTransport: (url) => session.managedTransport(url),
      environment: async () => (await session.gitExecution()).environment,
    };
  }

  async prepareGit(root: string, payload: RepositoryPayload, request: RepositoryRequest) {
    return (await this.open(root, payload, request)).gitExecution();
  }

  /** Ends a command's access to its repositories. Call this after the command has ended. */
  async releaseCommand(payload: RepositoryPayload, request: RepositoryRequest): Promise<void> {
    const owner = getCommandKey(payload, request);
    await this.closeAll((open) => open.owner === owner);
  }

  async dispose(): Promise<void> {
    await this.closeAll(() => true).catch(() => {});
  }

  protected async open(
    folder: string,
    payload: RepositoryPayload,
    request: RepositoryRequest,
  ): Promise<RepositorySession> {
    const root = await realpath(folder);
    const key = JSON.stringify([root, getCommandKey(payload, request)]);
    let open = this.sessions.get(key);
    if (!open) {
      if (this.sessions.size >= MOST_SESSIONS) {
        const message = 'Repository session capacity reached; restart the host before a new turn.';
        throw new RepositoryFailure('EXECUTION_UNAVAILABLE', message);
      }
      open = this.begin(root, payload, request);
      this.sessions.set(key, open);
    }
    open.latest = { payload, request };
    await open.session.check();
    return open.session;
  }

  private begin(root: string, payload: RepositoryPayload, request: RepositoryRequest): OpenSession {
    const { backendCall, getRoot, helperProgramPath, gitPath, runGit } = this.options;
    const open: OpenSession = {
      owner: getCommandKey(payload, request),
      latest: { payload, request },
      session: new RepositorySession({
        root,
        helperProgramPath,
        gitPath,
        runGit,
        boundPath: () => getRoot(request.conversationId),
        expected: payload.repository_context ? readContext(payload) : null,
        ask: (phase, fields) =>
          backendCall(open.latest.payload, open.latest.request)(phase, fields),
      }),
    };
    return open;
  }

  private async closeAll(shouldClose: (open: OpenSession) => boolean): Promise<void> {
    const closingSessions = [...this.sessions].filter(([, open]) => shouldClose(open));
    for (const [key] of closingSessions) this.sessions.delete(key);
    await Promise.all(closingSessions.map(([, { session }]) => session.close()));
  }

  private async createProvider(
    session: RepositorySession,
    context: RepositoryContext,
    kind: CredentialKind,
    signal: AbortSignal | undefined,
  ): Promise<Provider> {
    const { canonical_url: canonicalUrl, product_url_base = '' } = context;
    if (isOnGitHub(context)) {
      const http = new GitHubRepositoryHttp(
        {
          fullName: getRepositoryName(context),
          repositoryId: context.repositoryId,
          providerLogin: context.provider_login ?? '',
          credential: async () => (await session.credential(kind)).password,
          credentialRejected: () => session.erase(),
          signal: signal ?? AbortSignal.timeout(OPERATION_TIMEOUT_MS),
        },
        this.options.githubTransport.fetch,
      );
      return { http, adapter: new GitHubRepositoryAdapter(http, new GitHubRepositoryPolicy(http)) };
    }
    const page = new URL(canonicalUrl).pathname.replace(/\.git$/, '');
    const adapter = new ForgeRepositoryAdapter({
      repository: getRepositoryName(context),
      prUrl: (number) => `${product_url_base.replace(/\/$/, '')}${page}/pulls/${number}`,
      call: createVostrelGitClient({
        canonicalUrl,
        signal,
        credential: () => session.credential(kind),
        certificate: await this.options.certificateOf(canonicalUrl),
        onUnauthorized: () => session.erase(),
      }),
    });
    return { http: null, adapter };
  }
}
