import { AsyncLocalStorage } from 'node:async_hooks';
import type { HostActionRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import type { RepositoryClient } from 'vostrel-sidecar-runtime/repository/repository-client';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { isSameRepositoryName } from '../../../../../base/common/repository-name';

type PendingSession = Promise<RepositoryClient | null>;

/**
 * Opens a session that gives access to the repository of a checkout. Returns null if git has to use another way to sign
 * in.
 */
export type RepositoryApplicationResolver = (root: string) => PendingSession;

/** A request from the cloud service, and the state that is needed to handle it on this computer. */
export interface RepositoryApplicationScope extends HostActionRequest {
  enabled: boolean;
  /** Set if the request only reads pull requests. */
  read?: { signal: AbortSignal; sessions: Map<string, PendingSession> };
}

const READS = ['repository.pr.list', 'repository.pr.details', 'repository.pr.files'];

/** Returns whether a host action only reads pull requests. Such an action can safely be stopped at its deadline. */
export const isPullRequestRead = ({ operationName }: Pick<HostActionRequest, 'operationName'>) =>
  READS.includes(operationName);

const scopes = new AsyncLocalStorage<RepositoryApplicationScope>();
const open = new Set<RepositoryClient>();
let resolver: RepositoryApplicationResolver | null = null;

export const getCurrentHostActionScope = (): RepositoryApplicationScope | undefined =>
  scopes.getStore();
export const repositoryApplicationSignal = () => scopes.getStore()?.read?.signal;

/**
 * Sessions for GitHub access, by checkout folder. They are reused, because opening a session takes longer than most
 * requests.
 */
const sharedSessions = new Map<string, { session: PendingSession; until: number }>();
const REUSED_FOR_MS = 120_000;

/** All open GitHub sessions. They must be closed when the user signs out, even if they are still in use. */
export const openRepositoryApplications: Pick<typeof open, 'add' | 'delete'> = open;

/** Forgets a checkout's session, so that the next caller gets a new one. */
export const forgetCachedGitHubClient = (root: string): void => void sharedSessions.delete(root);

export async function closeRepositoryApplications(): Promise<void> {
  const sessions = [...open];
  open.clear();
  sharedSessions.clear();
  await Promise.allSettled(sessions.map((session) => session.close()));
}

/**
 * Registers the function that opens a connection to the GitHub repository of a checkout. Returns a function that
 * unregisters it.
 */
export function setRepositoryApplicationResolver(next: RepositoryApplicationResolver): () => void {
  resolver = next;
  return () => {
    if (resolver !== next) return;
    resolver = null;
    void closeRepositoryApplications();
  };
}

const closeLater = (session: PendingSession) => session.then((client) => client?.close());

/**
 * Runs an operation for a request of the cloud service. During the operation, `getCurrentHostActionScope` returns
 * this request.
 */
export async function withRepositoryApplicationRequest<Result>(
  request: HostActionRequest,
  enabled: boolean,
  operation: () => Promise<Result>,
): Promise<Result> {
  const { deadline } = request;
  const scope = { ...request, enabled };
  // Only reads of pull requests get a time limit, because canceling another operation could leave a change half done.
  if (!deadline || !isPullRequestRead(request)) return scopes.run(scope, operation);

  const timeout = new AbortController();
  const cancelOperation = () =>
    timeout.abort(new DOMException('Pull request read timed out.', 'TimeoutError'));
  const timeLeft = deadline.getTime() - Date.now();
  if (timeLeft <= 0) cancelOperation();
  const timer = setTimeout(cancelOperation, timeLeft);
  const { signal } = timeout;
  // GitHub sessions opened during this operation, by checkout. `repositoryApplication` adds them, and they are closed
  // when the operation ends.
  const sessions = new Map<string, PendingSession>();
  try {
    signal.throwIfAborted();
    const result = await scopes.run({ ...scope, read: { signal, sessions } }, operation);
    signal.throwIfAborted();
    return result;
  } finally {
    clearTimeout(timer);
    await Promise.allSettled([...sessions.values()].map(closeLater));
  }
}

/** Returns a session that callers can't close, because others use it too. */
const withoutClose = (session: RepositoryClient | null): RepositoryClient | null =>
  session && Object.create(session, { close: { value: async () => {} } });

function getSharedSession(root: string): PendingSession {
  const sharedSession = sharedSessions.get(root);
  if (sharedSession && Date.now() < sharedSession.until) return sharedSession.session;
  const session = resolver?.(root) ?? Promise.resolve(null);
  sharedSessions.set(root, { session, until: Date.now() + REUSED_FOR_MS });
  const forget = () => {
    if (sharedSessions.get(root)?.session === session) sharedSessions.delete(root);
  };
  session.then((client) => {
    if (!client) forget();
  }, forget);
  return session;
}

/** Returns a session for GitHub access to the checkout's repository, or null if there is none. */
export async function repositoryApplication(root: string): Promise<RepositoryClient | null> {
  const scope = scopes.getStore();
  if (!scope) return withoutClose(await getSharedSession(root));
  const { read } = scope;
  if (!read) return resolver?.(root) ?? null;
  read.signal.throwIfAborted();
  const pending = read.sessions.get(root) ?? resolver?.(root);
  if (!pending) return null;
  // Keeps the session open for reuse until the cloud service's request has been handled.
  read.sessions.set(root, pending);
  return withoutClose(await pending);
}

/** Returns a session only if the checkout's project is stored in the given GitHub repository. */
export async function getGitHubRepositoryClient(
  root: string,
  fullName: string,
): Promise<RepositoryClient | null> {
  const session = await repositoryApplication(root).catch((error) => {
    repositoryApplicationSignal()?.throwIfAborted();
    console.warn('[repository] no session could be opened:', getErrorMessage(error));
    return null;
  });
  if (!session || isSameRepositoryName(session.repository, fullName)) return session;
  await session.close();
  return null;
}
