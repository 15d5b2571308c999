import { realpath } from 'node:fs/promises';
import { HostActionActorRole } from '../proto/generated/vostrel/host_action';
import type { GitHubCliTransport } from './gh/transport';
import { GitHubRepositoryAdapter } from './github/adapter';
import { GitHubRepositoryHttp } from './github/http';
import { GitHubRepositoryPolicy } from './github/merge-policy';
import { ForgeRepositoryAdapter } from './managed/adapter';
import { createManagedCall } from './managed/call';
import type { RepositoryTransport } from './repository-client';
import {
  isOnGitHub,
  type RepositoryContext,
  readContext,
  repositoryNameOf,
} from './repository-context';
import { RepositoryFailure } from './repository-failure';
import { type AskCloud, type CredentialKind, RepositorySession } from './repository-session';
import type { RunGit } from './verify-checkout';

/** Which command of an agent asks. Two payloads with the same five members belong together. */
interface RepositoryCommandIdentity {
  origin_runtime_id?: unknown;
  runtime_generation?: unknown;
  process_epoch?: unknown;
  command_id?: unknown;
  assistant_message_id?: unknown;
}

export interface RepositoryPayload extends RepositoryCommandIdentity {
  /** To which repository the session has to be bound. */
  repository_context?: unknown;
}

/** For whom, and until when. */
export interface RepositoryRequest {
  conversationId: string;
  signal?: AbortSignal;
  /** Of an operation that somebody else may have asked for. */
  actorRole?: HostActionActorRole;
}

export interface RepositoryHostOptions {
  /** How the cloud service is asked about the sessions of this command. */
  backendCall: (payload: RepositoryPayload, request: RepositoryRequest) => AskCloud;
  /** The folder to which the conversation is bound now. */
  getRoot: (conversationId: string) => Promise<string | null>;
  /** The program that git runs to ask for a credential. */
  helperProgramPath: string;
  githubTransport: GitHubCliTransport;
  gitPath: string;
  runGit: RunGit;
  /** With which the host of this address shows itself, where the system doesn't know it. */
  certificateOf: (url: string) => Promise<string | undefined>;
}

type Provider =
  | { http: GitHubRepositoryHttp; adapter: GitHubRepositoryAdapter }
  /** Vostrel's own host. */
  | { http: null; adapter: ForgeRepositoryAdapter };

export type RepositoryConnection = Provider & {
  role: string;
  managedTransport: (url: string) => Promise<RepositoryTransport>;
  environment: () => Promise<NodeJS.ProcessEnv>;
};

const MOST_SESSIONS = 512;
const OPERATION_TIMEOUT_MS = 60_000;

interface OpenSession {
  owner: string;
  session: RepositorySession;
  /** The newest, by which the session asks. */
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

export const ownerOf = (payload: RepositoryPayload, { conversationId }: RepositoryRequest) =>
  JSON.stringify([conversationId, identityOf(payload)]);

/** Opens sessions for the repositories of checkouts, each for one command of an agent. */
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
    const isCollaborators = request.actorRole === HostActionActorRole.COLLABORATOR;
    return {
      ...(await this.providerOf(session, context, kind, request.signal)),
      role: isCollaborators ? 'collaborator' : (context.role ?? ''),
      managedTransport: (url) => session.managedTransport(url),
      environment: async () => (await session.gitExecution()).environment,
    };
  }

  async prepareGit(root: string, payload: RepositoryPayload, request: RepositoryRequest) {
    return (await this.open(root, payload, request)).gitExecution();
  }

  /** The command has ended: nobody gets anything for it any more. */
  async releaseCommand(payload: RepositoryPayload, request: RepositoryRequest): Promise<void> {
    const owner = ownerOf(payload, request);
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
    const key = JSON.stringify([root, ownerOf(payload, request)]);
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
      owner: ownerOf(payload, request),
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

  private async closeAll(belongs: (open: OpenSession) => boolean): Promise<void> {
    const found = [...this.sessions].filter(([, open]) => belongs(open));
    for (const [key] of found) this.sessions.delete(key);
    await Promise.all(found.map(([, { session }]) => session.close()));
  }

  private async providerOf(
    session: RepositorySession,
    context: RepositoryContext,
    kind: CredentialKind,
    signal: AbortSignal | undefined,
  ): Promise<Provider> {
    const { canonical_url: canonicalUrl, product_url_base = '' } = context;
    if (isOnGitHub(context)) {
      const http = new GitHubRepositoryHttp(
        {
          fullName: repositoryNameOf(context),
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
      repository: repositoryNameOf(context),
      prUrl: (number) => `${product_url_base.replace(/\/$/, '')}${page}/pulls/${number}`,
      call: createManagedCall({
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
