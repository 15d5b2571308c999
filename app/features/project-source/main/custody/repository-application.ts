import { AsyncLocalStorage } from 'node:async_hooks';
import type { HostActionRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import type { RepositoryClient } from 'vostrel-sidecar-runtime/repository/repository-client';
import { messageOf } from '../../../../../base/common/message-of';
import { isSameRepositoryName } from '../../../../../base/common/repository-name';

type PendingSession = Promise<RepositoryClient | null>;

/** Answers null for a checkout that needs no session. */
export type RepositoryApplicationResolver = (root: string) => PendingSession;

/** On whose behalf the checkout's repository is asked now. */
export interface RepositoryApplicationScope extends HostActionRequest {
  /** The cloud service wants sessions used. */
  enabled: boolean;
  /** Of an operation that only reads pull requests: all of it shares one end, and its sessions. */
  read?: { signal: AbortSignal; sessions: Map<string, PendingSession> };
}

const READS = ['repository.pr.list', 'repository.pr.details', 'repository.pr.files'];

/** Such an operation ends at its deadline, and changes nothing. */
export const isPullRequestRead = ({ operationName }: Pick<HostActionRequest, 'operationName'>) =>
  READS.includes(operationName);

const scopes = new AsyncLocalStorage<RepositoryApplicationScope>();
const open = new Set<RepositoryClient>();
let resolver: RepositoryApplicationResolver | null = null;

export const repositoryApplicationScope = () => scopes.getStore();
export const repositoryApplicationSignal = () => scopes.getStore()?.read?.signal;

/** By checkout: to prove anew whose it is takes longer than most questions. */
const lasting = new Map<string, { session: PendingSession; until: number }>();
const REUSED_FOR_MS = 120_000;

/** The sessions that have to end with the account, whoever still holds them. */
export const openRepositoryApplications: Pick<typeof open, 'add' | 'delete'> = open;

/** Whoever asks next for this checkout gets a new session, or learns that there is none any more. */
export const doubtRepositoryApplication = (root: string): void => void lasting.delete(root);

/** Waits until all are closed, in whatever way. */
export async function closeRepositoryApplications(): Promise<void> {
  const sessions = [...open];
  open.clear();
  lasting.clear();
  await Promise.allSettled(sessions.map((session) => session.close()));
}

/** Answers what takes it away again. */
export function setRepositoryApplicationResolver(next: RepositoryApplicationResolver): () => void {
  resolver = next;
  return () => {
    if (resolver !== next) return;
    resolver = null;
    void closeRepositoryApplications();
  };
}

const closeLater = (session: PendingSession) => session.then((client) => client?.close());

/** Runs a host operation so that whatever asks for a repository knows for whom. */
export async function withRepositoryApplicationRequest<Result>(
  request: HostActionRequest,
  enabled: boolean,
  operation: () => Promise<Result>,
): Promise<Result> {
  const { deadline } = request;
  const scope = { ...request, enabled };
  if (!deadline || !isPullRequestRead(request)) return scopes.run(scope, operation);

  const ending = new AbortController();
  const end = () => ending.abort(new DOMException('Pull request read timed out.', 'TimeoutError'));
  const timeLeft = deadline.getTime() - Date.now();
  if (timeLeft <= 0) end();
  const timer = setTimeout(end, timeLeft);
  const { signal } = ending;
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

/** For whoever shares it with others: it is not his to close. */
const lent = (session: RepositoryClient | null): RepositoryClient | null =>
  session && Object.create(session, { close: { value: async () => {} } });

/** Ends by itself, long after the last who gets it. */
function lastingSession(root: string): PendingSession {
  const known = lasting.get(root);
  if (known && Date.now() < known.until) return known.session;
  const session = resolver?.(root) ?? Promise.resolve(null);
  lasting.set(root, { session, until: Date.now() + REUSED_FOR_MS });
  const forget = () => {
    if (lasting.get(root)?.session === session) lasting.delete(root);
  };
  session.then((found) => found ?? forget(), forget);
  return session;
}

/** A session for the checkout's repository; null where the other ways to sign in have to serve. */
export async function repositoryApplication(root: string): Promise<RepositoryClient | null> {
  const scope = scopes.getStore();
  if (!scope) return lent(await lastingSession(root));
  const { read } = scope;
  if (!read) return resolver?.(root) ?? null;
  read.signal.throwIfAborted();
  const pending = read.sessions.get(root) ?? resolver?.(root);
  if (!pending) return null;
  // The operation closes it at its end.
  read.sessions.set(root, pending);
  return lent(await pending);
}

/** A session for the checkout's repository, only where its project is kept in this very one on GitHub. */
export async function repositoryApplicationFor(
  root: string,
  fullName: string,
): Promise<RepositoryClient | null> {
  const session = await repositoryApplication(root).catch((error) => {
    repositoryApplicationSignal()?.throwIfAborted();
    console.warn('[repository] no session could be opened:', messageOf(error));
    return null;
  });
  if (!session || isSameRepositoryName(session.repository, fullName)) return session;
  await session.close();
  return null;
}
