import { withDeadline } from '../../../../base/common/deadline';
import { createFence } from '../../../../base/common/fence';
import { KeyedQueue } from '../../../../base/common/keyed-queue';
import { isLoopbackUrl } from '../../../shared/loopback-url';
import { isDesktopApplication } from '../platform/main-process';
import { READ_TIMED_OUT } from './api-error';
import { authSession } from './auth-session';
import { currentDeviceId } from './device-identity';
import {
  getOutdatedCacheKeyPrefixes,
  isCacheablePath,
  isChatCommandsEndpoint,
  isChatOrProjectEndpoint,
  isRequestForLatestCommands,
  isServiceCapabilitiesEndpoint,
  offlineAccountPrefix,
  offlineCacheKey,
  removeQueryString,
} from './offline-cache-key';
import { type OfflineReadCache, offlineReadCache } from './offline-read-store';
import {
  getSidebarListPaths,
  joinSidebarResponses,
  splitSidebarResponse,
} from './offline-sidebar-lists';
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

/** Returns whether the response is a saved copy instead of the service's own. */
export const isResponseFromOfflineCache = ({ headers }: Response): boolean =>
  headers.has(COPY_HEADER);

/**
 * How often `saveOfflineProjectCopy` has written to each key. If this number increases during a request, the response
 * is outdated and must not be saved.
 */
const writeGenerations = new Map<string, number>();
const getGeneration = (key: string) => writeGenerations.get(key) ?? 0;

/**
 * These listeners are called when the service hasn't responded and a saved copy is used instead. They receive the
 * request's path.
 */
const copyListeners = new Set<(path: string) => void>();

export function onResponseFromOfflineCache(listener: (requestPath: string) => void): () => void {
  copyListeners.add(listener);
  return () => void copyListeners.delete(listener);
}

/** Runs writes one after the other if they have the same key. */
const writeQueue = new KeyedQueue();

/**
 * Returns the ID of the signed-in user. Returns null in an ordinary browser, where nothing is saved for offline use.
 */
export function currentAccountUserId(): string | null {
  const { status, user } = authSession.getState();
  return isDesktopApplication() && status === 'authenticated' ? (user?.id ?? null) : null;
}

/** Returns whether the service can't be reached. A service on this computer needs no network. */
const isOffline = () => !navigator.onLine && !isLoopbackUrl(API_BASE_URL);

const getAccountPrefix = (userId: string) => offlineAccountPrefix(API_BASE_URL, userId);

const isTemporaryFailure = (status: number) => status >= 500 || status === 408 || status === 429;

export async function invalidateOfflineReads(
  cache: OfflineReadCache,
  userId: string,
  path: string,
): Promise<void> {
  for (const prefix of getOutdatedCacheKeyPrefixes(path))
    await cache.remove(getAccountPrefix(userId) + prefix);
}

/** A request of a signed-in user, and the cache entry for its response. */
interface CacheAccess {
  path: string;
  signal: AbortSignal | undefined;
  cache: OfflineReadCache;
  key: string;
  userId: string;
  /** Returns whether the user who sent the request is still signed in. */
  isSameAccount(): boolean;
}

/** Sends a request that changes data, and updates the saved copies of these data. */
async function sendChange(method: string, send: Send, access: CacheAccess): Promise<Response> {
  const { path, signal, cache, key, userId, isSameAccount } = access;
  const response = await send(signal);
  if (!response.ok || !isSameAccount()) return response;
  if (method === 'DELETE' && isChatOrProjectEndpoint(path)) {
    await invalidateOfflineReads(cache, userId, path);
  }
  // Whether the response contains the new state, which then replaces the saved one.
  const returnsNewState =
    path === '/auth/me/preferences' || isChatOrProjectEndpoint(removeQueryString(path));
  if ((method === 'PATCH' || method === 'PUT') && returnsNewState) {
    const text = await response.clone().text();
    if (isSameAccount()) await cache.write(key, text);
  }
  return response;
}

/**
 * Saves the response to a read request. The sidebar's lists of chats are saved separately, because it requests them in
 * many combinations. Otherwise, an old copy of one combination would hide newer chats.
 */
async function writeCopy({ path, cache, key, userId }: CacheAccess, text: string): Promise<void> {
  if (getSidebarListPaths(path).length === 0) return cache.write(key, text);
  const lists = splitSidebarResponse(text);
  await Promise.all(
    lists.map((list) => cache.write(getAccountPrefix(userId) + list.path, list.text)),
  );
}

/** Reads a saved response. If it isn't valid JSON, deletes it and returns undefined. */
async function readJsonText(cache: OfflineReadCache, key: string): Promise<string | undefined> {
  const text = await cache.read(key);
  try {
    if (text !== undefined) JSON.parse(text);
    return text;
  } catch {
    await cache.remove(key);
    return undefined;
  }
}

/** Returns a response with those of the requested lists that are saved. Returns undefined if there are none. */
async function readSidebarLists({ path, cache, userId }: CacheAccess): Promise<string | undefined> {
  const lists = await Promise.all(
    getSidebarListPaths(path).map((listPath) =>
      readJsonText(cache, getAccountPrefix(userId) + listPath),
    ),
  );
  const savedLists = lists.filter((list) => list !== undefined);
  return savedLists.length > 0 ? joinSidebarResponses(savedLists) : undefined;
}

/** Returns the saved copy of a response, or null if there is none. */
async function readCopy(access: CacheAccess): Promise<Response | null> {
  const { path, signal, cache, key, isSameAccount } = access;
  // Earlier versions of the application saved the sidebar's responses under their own keys.
  let text = (await readSidebarLists(access)) ?? (await readJsonText(cache, key));
  // This endpoint's response may still be stored under the key that earlier versions of the application used.
  if (text === undefined && isRequestForLatestCommands(path)) {
    text = await readJsonText(cache, `${key}?limit=50`);
  }
  if (text === undefined || signal?.aborted || !isSameAccount()) return null;
  return new Response(text, {
    headers: { 'Content-Type': 'application/json', [COPY_HEADER]: '1' },
  });
}

/** Returns the saved copy, and notifies the listeners of `onResponseFromOfflineCache`. */
async function findSubstituteCopy(access: CacheAccess): Promise<Response | null> {
  const copy = await readCopy(access);
  if (copy) for (const listener of copyListeners) listener(access.path);
  return copy;
}

function readFromService(
  send: Send,
  { path, signal }: CacheAccess,
): Promise<{ response: Response; text: string | null }> {
  const isProjectList = path === '/projects' || path.startsWith('/projects?');
  return withDeadline(
    async (limitedSignal) => {
      const response = await send(limitedSignal);
      return { response, text: response.ok ? await response.clone().text() : null };
    },
    isProjectList ? PROJECT_LIST_TIMEOUT_MS : READ_TIMEOUT_MS,
    READ_TIMED_OUT,
    signal,
  );
}

/**
 * Sends a request of `apiFetch`, and saves the response on this device. If the service can't be reached, returns the
 * saved copy instead.
 */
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
  const key = offlineCacheKey(getAccountPrefix(userId), path, deviceId);
  const access: CacheAccess = { path, signal, cache, key, userId, isSameAccount };
  const method = request.method?.toUpperCase() ?? 'GET';
  if (method !== 'GET') return sendChange(method, send, access);
  if (!isCacheablePath(path)) return send(signal);

  const generation = getGeneration(key);
  signal?.throwIfAborted();
  if (isOffline() && !request.requireFresh) {
    const copy = await readCopy(access);
    if (copy) return copy;
    throw new Error(NOT_SAVED);
  }
  try {
    const { response, text } = await readFromService(send, access);
    if (!isSameAccount()) throw new Error('Account changed during cloud read.');
    if (text !== null) {
      // Throws an error if the response isn't valid JSON, so that the saved copy is used instead.
      JSON.parse(text);
      if (!isChatCommandsEndpoint(path) && !signal?.aborted) {
        await writeQueue.run(key, async () => {
          if (getGeneration(key) === generation && isSameAccount()) await writeCopy(access, text);
        });
      }
    } else if (response.status === 401 || response.status === 403) {
      await cache.remove(getAccountPrefix(userId));
    } else if (response.status === 404 || response.status === 410) {
      await cache.remove(key);
      if (!isServiceCapabilitiesEndpoint(path)) await invalidateOfflineReads(cache, userId, path);
    } else if (isTemporaryFailure(response.status) && !request.requireFresh) {
      const copy = await findSubstituteCopy(access);
      return copy ?? response;
    }
    return response;
  } catch (error) {
    if (request.requireFresh || signal?.aborted) throw error;
    const copy = await findSubstituteCopy(access);
    if (copy) return copy;
    throw error;
  }
}

interface ProjectCopy {
  id: string;
}

export async function saveOfflineProjectCopy<Project extends ProjectCopy>(
  project: Project,
  fallbackProjects: readonly Project[],
  cache: OfflineReadCache = offlineReadCache,
): Promise<void> {
  const userId = currentAccountUserId();
  const deviceId = currentDeviceId();
  if (!userId) throw new Error(COPY_FAILED);
  const keyOf = (path: string) => offlineCacheKey(getAccountPrefix(userId), path, deviceId);
  const listKey = keyOf('/projects?local_view=true');
  const itemKey = keyOf(`/projects/${encodeURIComponent(project.id)}?local_view=true`);
  for (const key of [listKey, itemKey]) writeGenerations.set(key, getGeneration(key) + 1);

  const isUnchanged = createFence(currentAccountUserId, currentDeviceId);
  const assertUnchanged = () => {
    if (!isUnchanged()) throw new Error(COPY_FAILED);
  };
  const writeVerified = async (key: string, value: unknown) => {
    const text = JSON.stringify(value);
    await cache.write(key, text);
    const writtenText = await cache.read(key);
    if (writtenText !== text) throw new Error(COPY_FAILED);
  };
  const saveList = async () => {
    assertUnchanged();
    const saved = parseList<Project>(await cache.read(listKey));
    assertUnchanged();
    const projects = [...(saved ?? fallbackProjects)];
    const index = projects.findIndex(({ id }) => id === project.id);
    projects.splice(index === -1 ? projects.length : index, 1, project);
    await writeVerified(listKey, projects);
  };
  const saveItem = async () => {
    assertUnchanged();
    await writeVerified(itemKey, project);
  };
  const results = await Promise.allSettled([
    writeQueue.run(listKey, saveList),
    writeQueue.run(itemKey, saveItem),
  ]);
  assertUnchanged();
  if (results.some(({ status }) => status === 'rejected')) throw new Error(COPY_FAILED);
}

function parseList<Item>(text: string | undefined): Item[] | null {
  try {
    const value: unknown = JSON.parse(text ?? '');
    return Array.isArray(value) ? value : null;
  } catch {
    return null;
  }
}

/** Saves the latest state of a chat for use without a connection. */
export async function writeOfflineProjection(
  userId: string,
  conversationId: string,
  /** The chat's state as JSON text, split at commas so that only the changed pieces have to be written. */
  pieces: readonly string[],
  cache: OfflineReadCache = offlineReadCache,
): Promise<void> {
  if (currentAccountUserId() !== userId) return;
  const path = `/agents/conversation-actors/${encodeURIComponent(conversationId)}/projection`;
  await cache.writeList(getAccountPrefix(userId) + path, pieces);
}
