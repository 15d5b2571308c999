import { withDeadline } from '../../../../base/common/deadline';
import { createFence } from '../../../../base/common/fence';
import { KeyedQueue } from '../../../../base/common/keyed-queue';
import { isLoopbackUrl } from '../../../shared/loopback-url';
import { isInApplication } from '../platform/main-process';
import { READ_TIMED_OUT } from './api-error';
import { authSession } from './auth-session';
import { currentDeviceId } from './device-identity';
import {
  isCacheablePath,
  isCapabilitiesPath,
  isProjectionPath,
  isSingleRecordPath,
  isWholeProjection,
  offlineAccountPrefix,
  offlineCacheKey,
  staleKeyPrefixes,
  withoutQuery,
} from './offline-cache-key';
import { type OfflineReadCache, offlineReadCache } from './read-store';
import { API_BASE_URL } from './window-settings';

export interface CachedRequest {
  method?: string;
  headers?: HeadersInit;
  signal?: AbortSignal | null;
  skipAuth?: boolean;
  requireFresh?: boolean;
}

export interface OfflineCacheOptions {
  cache?: OfflineReadCache;
  deviceId?: string | null;
}

type Send = (signal: AbortSignal | undefined) => Promise<Response>;

const PROJECT_LIST_TIMEOUT_MS = 10_000;
const READ_TIMEOUT_MS = 5000;
const NOT_SAVED = 'This data is not saved on this device. Connect to the internet to load it.';
const COPY_FAILED = 'The offline project copy could not be saved on this device.';

const COPY_HEADER = 'X-Vostrel-Offline';

/** Whether the device has answered in the service's place. */
export const isSavedCopy = ({ headers }: Response): boolean => headers.has(COPY_HEADER);

/** Raised when a newer copy was saved by hand: a read that began before must not replace it. */
const writeGenerations = new Map<string, number>();
const generationOf = (key: string) => writeGenerations.get(key) ?? 0;

/** Told of each path whose saved copy stands in for a service that should have answered. */
const copyListeners = new Set<(path: string) => void>();

export function onCopyUsed(listener: (path: string) => void): () => void {
  copyListeners.add(listener);
  return () => void copyListeners.delete(listener);
}

/** One writer after the other for each key. */
const writers = new KeyedQueue();

/** Saved copies belong to the account that is signed in, and only the application keeps any. */
export function currentAccountUserId(): string | null {
  const { status, user } = authSession.getState();
  return isInApplication() && status === 'authenticated' ? (user?.id ?? null) : null;
}

/** A service on this very computer is there without any network. */
const isCutOff = () => !navigator.onLine && !isLoopbackUrl(API_BASE_URL);

const prefixOf = (userId: string) => offlineAccountPrefix(API_BASE_URL, userId);

const isServerTrouble = (status: number) => status >= 500 || status === 408 || status === 429;

export async function invalidateOfflineReads(
  cache: OfflineReadCache,
  userId: string,
  path: string,
): Promise<void> {
  for (const prefix of staleKeyPrefixes(path)) await cache.remove(prefixOf(userId) + prefix);
}

/** The layer inside `apiFetch` that answers from, and writes to, the device. */
export async function fetchWithOfflineCache(
  path: string,
  request: CachedRequest,
  send: Send,
  { cache = offlineReadCache, deviceId = currentDeviceId() }: OfflineCacheOptions = {},
): Promise<Response> {
  const signal = request.signal ?? undefined;
  const userId = currentAccountUserId();
  if (!userId || request.skipAuth || new Headers(request.headers).has('Authorization')) {
    return send(signal);
  }
  const isSameAccount = createFence(currentAccountUserId);
  const keyOf = (target: string) => offlineCacheKey(prefixOf(userId), target, deviceId);
  const method = request.method?.toUpperCase() ?? 'GET';

  if (method !== 'GET') {
    const response = await send(signal);
    if (!response.ok || !isSameAccount()) return response;
    if (method === 'DELETE' && isSingleRecordPath(path)) {
      await invalidateOfflineReads(cache, userId, path);
    }
    const isWrittenThrough =
      path === '/auth/me/preferences' || isSingleRecordPath(withoutQuery(path));
    if ((method === 'PATCH' || method === 'PUT') && isWrittenThrough) {
      const text = await response.clone().text();
      if (isSameAccount()) await cache.write(keyOf(path), text);
    }
    return response;
  }
  if (!isCacheablePath(path)) return send(signal);

  const key = keyOf(path);
  const generation = generationOf(key);
  const readCopy = async (): Promise<Response | null> => {
    let copyKey = key;
    let text = await cache.read(key);
    if (text === undefined && isWholeProjection(path)) {
      copyKey = `${key}?limit=50`;
      text = await cache.read(copyKey);
    }
    if (text === undefined || signal?.aborted || !isSameAccount()) return null;
    try {
      JSON.parse(text);
    } catch {
      await cache.remove(copyKey);
      return null;
    }
    return new Response(text, {
      headers: { 'Content-Type': 'application/json', [COPY_HEADER]: '1' },
    });
  };

  const standIn = async (): Promise<Response | null> => {
    const copy = await readCopy();
    if (copy) for (const listener of copyListeners) listener(path);
    return copy;
  };

  signal?.throwIfAborted();
  if (isCutOff() && !request.requireFresh) {
    const copy = await readCopy();
    if (copy) return copy;
    throw new Error(NOT_SAVED);
  }
  try {
    const { response, text } = await withDeadline(
      async (limited) => {
        const answer = await send(limited);
        return { response: answer, text: answer.ok ? await answer.clone().text() : null };
      },
      path === '/projects' || path.startsWith('/projects?')
        ? PROJECT_LIST_TIMEOUT_MS
        : READ_TIMEOUT_MS,
      READ_TIMED_OUT,
      signal,
    );
    if (!isSameAccount()) throw new Error('Account changed during cloud read.');
    if (text !== null) {
      JSON.parse(text);
      if (!isProjectionPath(path) && !signal?.aborted) {
        await writers.run(key, async () => {
          if (generationOf(key) === generation && isSameAccount()) await cache.write(key, text);
        });
      }
    } else if (response.status === 401 || response.status === 403) {
      await cache.remove(prefixOf(userId));
    } else if (response.status === 404 || response.status === 410) {
      await cache.remove(key);
      if (!isCapabilitiesPath(path)) await invalidateOfflineReads(cache, userId, path);
    } else if (isServerTrouble(response.status) && !request.requireFresh) {
      return (await standIn()) ?? response;
    }
    return response;
  } catch (error) {
    const copy = request.requireFresh || signal?.aborted ? null : await standIn();
    if (copy) return copy;
    throw error;
  }
}

interface ProjectCopy {
  id: string;
}

/** Saves a project that has just come to this device, over any older read under way. */
export async function saveOfflineProjectCopy<Project extends ProjectCopy>(
  project: Project,
  fallbackProjects: readonly Project[],
  cache: OfflineReadCache = offlineReadCache,
): Promise<void> {
  const userId = currentAccountUserId();
  const deviceId = currentDeviceId();
  if (!userId) throw new Error(COPY_FAILED);
  const keyOf = (path: string) => offlineCacheKey(prefixOf(userId), path, deviceId);
  const listKey = keyOf('/projects?local_view=true');
  const itemKey = keyOf(`/projects/${encodeURIComponent(project.id)}?local_view=true`);
  for (const key of [listKey, itemKey]) writeGenerations.set(key, generationOf(key) + 1);

  const isUnchanged = createFence(currentAccountUserId, currentDeviceId);
  const assertUnchanged = () => {
    if (!isUnchanged()) throw new Error(COPY_FAILED);
  };
  const writeVerified = async (key: string, value: unknown) => {
    const text = JSON.stringify(value);
    await cache.write(key, text);
    if ((await cache.read(key)) !== text) throw new Error(COPY_FAILED);
  };
  const saveList = async () => {
    assertUnchanged();
    const saved = parseList<Project>(await cache.read(listKey));
    assertUnchanged();
    const projects = [...(saved ?? fallbackProjects)];
    const place = projects.findIndex(({ id }) => id === project.id);
    projects.splice(place === -1 ? projects.length : place, 1, project);
    await writeVerified(listKey, projects);
  };
  const saveItem = async () => {
    assertUnchanged();
    await writeVerified(itemKey, project);
  };
  const jobs = await Promise.allSettled([
    writers.run(listKey, saveList),
    writers.run(itemKey, saveItem),
  ]);
  assertUnchanged();
  if (jobs.some(({ status }) => status === 'rejected')) throw new Error(COPY_FAILED);
}

function parseList<Item>(text: string | undefined): Item[] | null {
  try {
    const value: unknown = JSON.parse(text ?? '');
    return Array.isArray(value) ? value : null;
  } catch {
    return null;
  }
}

/** Keeps the latest state of a conversation that the engine holds to be lasting. */
export async function writeOfflineProjection(
  userId: string,
  conversationId: string,
  /** The projection's JSON text, divided where commas stand. */
  pieces: readonly string[],
  cache: OfflineReadCache = offlineReadCache,
): Promise<void> {
  if (currentAccountUserId() !== userId) return;
  const path = `/agents/conversation-actors/${encodeURIComponent(conversationId)}/projection`;
  await cache.writeList(prefixOf(userId) + path, pieces);
}
