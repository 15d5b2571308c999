/*
 * Checks how responses are saved for offline use, returned when the service fails, and deleted
 * once outdated. A map in memory stands in for the device's store, so a test can plant, damage or
 * inspect entries directly. Requests go through `fetchPath`, which turns a prepared answer into
 * the `send` function and reports whether the result was a saved copy. The map and the signed-in
 * session are shared by the tests, and `beforeEach` resets both. Expected keys come from the same
 * key functions that the cache uses.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { authSession } from './auth-session';
import { offlineAccountPrefix, offlineCacheKey } from './offline-cache-key';
import {
  fetchWithOfflineCache,
  saveOfflineProjectCopy,
  writeOfflineProjection,
} from './offline-read-cache';
import type { OfflineReadCache } from './offline-read-store';
import { createSessionSnapshot, SIGNED_OUT, stubMainProcessBridge } from './session-fixture';
import { API_BASE_URL } from './window-settings';

/**
 * `vi.mock` factories are moved above the imports, so the object they use has to be created with
 * `vi.hoisted`. The address is a getter because `vi.spyOn(service, 'address', 'get')` can then
 * replace it in one test.
 */
const service = vi.hoisted(() => ({
  get address() {
    return 'https://api.vostrel.test';
  },
}));
// The getter reads the address again on each access, so a spy set during a test also affects
// modules that are already loaded.
vi.mock('./window-settings', () => ({
  get API_BASE_URL() {
    return service.address;
  },
}));

const PROJECTION = '/agents/conversation-actors/c1/projection';

/**
 * A map keeps insertion order, and the assertions on `listCopies` rely on it.
 */
const texts = new Map<string, string>();
const cache: OfflineReadCache = {
  read: async (key) => texts.get(key),
  write: async (key, text) => {
    texts.set(key, text);
  },
  // Joining with commas restores the JSON text that the caller had split at commas.
  writeList: async (key, items) => {
    texts.set(key, items.join());
  },
  // Removes by prefix, so removing the key of `/projects/p1` would also remove `/projects/p10`.
  // The keys are copied into an array before any are deleted.
  remove: async (prefix) => {
    for (const key of Array.from(texts.keys())) if (key.startsWith(prefix)) texts.delete(key);
  },
};

/**
 * The default device ID must equal the one that `fetchPath` passes. It only becomes part of keys
 * for project paths with `local_view=true`.
 */
const keyOf = (path: string, userId = 'ada', deviceId: string | null = 'device-1') =>
  offlineCacheKey(offlineAccountPrefix(API_BASE_URL, userId), path, deviceId);
/**
 * The content of each copy is its own path, so `listCopies` shows directly which entries are left.
 */
const saveCopies = (...paths: string[]) => {
  for (const path of paths) texts.set(keyOf(path), `"${path}"`);
};
const listCopies = () => [...texts.values()].map((text) => JSON.parse(text));

/**
 * An error makes the request fail as if there were no connection. A function runs only when the
 * request is sent, so it can change state in the middle of it or never finish.
 */
type Answer = Response | Error | (() => Promise<Response>);
const reply = (body: unknown, status = 200) => new Response(JSON.stringify(body), { status });

async function fetchPath(path: string, answer: Answer, request: object = {}) {
  // Ignores the abort signal, so a timeout must reject without the help of the request itself.
  const send = async () => {
    if (answer instanceof Error) throw answer;
    return typeof answer === 'function' ? answer() : answer;
  };
  const response = await fetchWithOfflineCache(path, request, send, {
    cache,
    deviceId: 'device-1',
  });
  const isSaved = response.headers.get('X-Vostrel-Offline') === '1';
  // A 204 response has no body to parse, hence the fallback to null.
  return { status: response.status, isSaved, body: await response.json().catch(() => null) };
}

const goOffline = () => vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);

beforeEach(() => {
  texts.clear();
  stubMainProcessBridge();
  authSession.applyDesktopSessionSnapshot(createSessionSnapshot());
});

// The write generations of the cache module aren't reset here. They are only compared with their
// value at the start of the same request, so earlier tests don't matter.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

describe('fetchWithOfflineCache for a read request', () => {
  it('saves the response, and returns it while the service is unavailable', async () => {
    await fetchPath('/projects', reply(['a']));
    const saved = { status: 200, isSaved: true, body: ['a'] };
    expect(await fetchPath('/projects', new TypeError('Failed to fetch'))).toEqual(saved);
    for (const status of [408, 429, 500, 503]) {
      expect(await fetchPath('/projects', reply({}, status))).toEqual(saved);
    }
    // The status is 200, but the text isn't JSON. Parsing fails before anything is written, so the
    // good copy survives and is returned.
    expect(await fetchPath('/projects', new Response('<html>'))).toEqual(saved);
    goOffline();
    expect(await fetchPath('/projects', new Error('must not be asked'))).toEqual(saved);
  });

  it('throws an error that says what to do if there is no saved copy', async () => {
    goOffline();
    await expect(fetchPath('/projects', reply([]))).rejects.toThrow(
      'This data is not saved on this device. Connect to the internet to load it.',
    );
  });

  it('needs no network if the service runs on this computer', async () => {
    vi.spyOn(service, 'address', 'get').mockReturnValue('http://127.0.0.1:24000');
    goOffline();
    expect(await fetchPath('/projects', reply(['a']))).toMatchObject({
      isSaved: false,
      body: ['a'],
    });
  });

  it('throws an error if the service doesn’t respond in time', async () => {
    vi.useFakeTimers();
    const endless = () => new Promise<Response>(() => {});
    // The expectation is attached before the clock advances, so that the rejection already has a
    // handler when it occurs.
    const loading = expect(fetchPath('/chat/sidebar', endless)).rejects.toThrow(
      'Cloud read timed out.',
    );
    // 5000 ms is the limit for reads other than the project list, which gets 10,000 ms.
    await vi.advanceTimersByTimeAsync(5000);
    await loading;
  });

  it('never returns a saved copy if the request must be fresh', async () => {
    await fetchPath('/projects', reply(['a']));
    goOffline();
    const fresh = { requireFresh: true };
    // A fresh request skips the offline check, so it is sent even now and its own error reaches
    // the caller.
    await expect(fetchPath('/projects', new Error('offline'), fresh)).rejects.toThrow('offline');
    expect((await fetchPath('/projects', reply({}, 503), fresh)).status).toBe(503);
  });

  it('throws an error and saves nothing if the account changes during the request', async () => {
    saveCopies('/projects');
    const switching = async () => {
      authSession.applyDesktopSessionSnapshot(createSessionSnapshot({ user: { id: 'bob' } }));
      return reply(['of ada']);
    };
    await expect(fetchPath('/projects', switching)).rejects.toThrow(
      'Account changed during cloud read.',
    );
    expect(listCopies()).toEqual(['/projects']);
    // Bob is signed in by now. His keys have another prefix, so Ada's copy isn't found.
    await expect(fetchPath('/projects', new Error('offline'))).rejects.toThrow('offline');
  });

  // The first two cases have no account to save for, and `/billing` isn't a cacheable path. A
  // projection can be read from the cache, but only `writeOfflineProjection` stores it.
  it.each([
    [
      'if no user is signed in',
      '/projects',
      () => authSession.applyDesktopSessionSnapshot(createSessionSnapshot(SIGNED_OUT)),
    ],
    ['outside the application', '/projects', () => vi.unstubAllGlobals()],
    ['for other paths', '/billing', () => {}],
    ['for a projection', PROJECTION, () => {}],
  ])('saves nothing %s', async (_case, path, prepare) => {
    prepare();
    await fetchPath(path, reply({}));
    expect(listCopies()).toEqual([]);
  });

  it('deletes a saved copy that can’t be parsed', async () => {
    texts.set(keyOf('/projects'), '{"cut');
    await expect(fetchPath('/projects', new Error('offline'))).rejects.toThrow('offline');
    expect(texts.size).toBe(0);
  });
});

describe('the saved copies of the sidebar’s lists of chats', () => {
  const section = (kind: string, project_id: string, ...items: string[]) => ({
    kind,
    project_id,
    items,
    total: items.length,
    next_cursor: null,
  });
  const pinned = section('pinned', 'shop', 'c1');
  const garden = section('recent', 'garden', 'c2');
  const getPath = (...projects: string[]) =>
    `/chat/sidebar?limit=20${projects.map((id) => `&expanded_project_id=${id}`).join('')}&pinned_project_id=shop`;
  const offline = new Error('offline');

  it('contain the latest chats of each project, even if they were never requested together', async () => {
    const load = (path: string, sections: object[], visible_conversation_counts: object) =>
      fetchPath(path, reply({ sections, visible_conversation_counts }));
    const older = section('recent', 'shop', 'c1');
    const newer = section('recent', 'shop', 'c3', 'c1');
    await load(getPath('shop'), [pinned, older], { shop: 1, garden: 0 });
    // Replaces the saved list of “shop” and adds one for “garden”, while the pinned list is
    // written again.
    await load(getPath('shop', 'garden'), [pinned, newer, garden], { shop: 2, garden: 1 });

    expect(await fetchPath(getPath('shop'), offline)).toMatchObject({
      isSaved: true,
      body: { sections: [pinned, newer], visible_conversation_counts: { shop: 2 } },
    });
    // The sections follow the order of the request, and a project without a saved list is left out
    // instead of failing the whole request.
    expect((await fetchPath(getPath('garden', 'shop', 'unknown'), offline)).body).toEqual({
      sections: [pinned, garden, newer],
      visible_conversation_counts: { garden: 1, shop: 2 },
    });
    // A missing chat makes everything under `/chat/sidebar?` outdated, because any list may
    // contain it.
    await fetchPath('/chat/conversations/c1', reply({}, 404));
    await expect(fetchPath(getPath('shop'), offline)).rejects.toThrow('offline');
  });

  it('are returned without a damaged one, which is deleted', async () => {
    const counts = { shop: 1, garden: 1 };
    const response = reply({ sections: [pinned, garden], visible_conversation_counts: counts });
    await fetchPath(getPath('garden'), response);
    const [key = ''] = [...texts].find(([, text]) => text.includes('"garden"')) ?? [];
    texts.set(key, '{"cut');
    const { body } = await fetchPath(getPath('garden'), offline);
    expect(body).toMatchObject({ sections: [pinned] });
    expect(texts.has(key)).toBe(false);
  });

  it('are still found if an earlier version of the application has saved them', async () => {
    // Stores the response under the key of the whole request. It is used only when none of the
    // separate lists is saved.
    saveCopies(getPath('shop'));
    expect((await fetchPath(getPath('shop'), offline)).body).toBe(getPath('shop'));
  });
});

describe('the saved copy of a chat’s messages', () => {
  it('is returned for an offline request, regardless of the request’s “limit” parameter', async () => {
    const offline = new Error('offline');
    // With `limit` as the only parameter, the key has no query string. The entry ending in
    // `?limit=50` is tried only if that key has no copy.
    texts.set(`${keyOf(PROJECTION)}?limit=50`, '"old"');
    expect((await fetchPath(`${PROJECTION}?limit=5`, offline)).body).toBe('old');
    // Needs no `await`, because the function reaches the map's `set` before its first pause.
    writeOfflineProjection('ada', 'c1', ['"new"'], cache);
    // Bob isn't signed in, so nothing is written.
    writeOfflineProjection('bob', 'c1', ['"not his"'], cache);
    expect((await fetchPath(`${PROJECTION}?limit=5`, offline)).body).toBe('new');
    // Any parameter besides `limit` stays in the key, so a request for a certain revision doesn't
    // get the latest state.
    await expect(fetchPath(`${PROJECTION}?expected_revision=3`, offline)).rejects.toThrow(
      'offline',
    );
  });
});

describe('fetchWithOfflineCache', () => {
  const CHATS = [
    '/chat/conversations?page=1',
    '/chat/conversations/c1',
    '/chat/conversations/c1/messages',
    PROJECTION,
  ];
  const PROJECTS = ['/projects', '/projects/p1?local_view=true', '/projects?local_view=true'];
  const ALL = ['/chat/sidebar?x=1', ...CHATS, ...PROJECTS, '/auth/me/preferences'];

  // Deleting a project removes the sidebar, the chat list and all project copies, but keeps single
  // chats. Leaving one has a longer path that doesn't count as a single record, so nothing is
  // removed. A 403 response clears the whole account.
  it.each<[string, string, object, Response, string[]]>([
    [
      'a 404 response for a chat',
      '/chat/conversations/c1',
      {},
      reply({}, 404),
      [...PROJECTS, '/auth/me/preferences'],
    ],
    [
      'a 404 response to a request for the service’s capabilities',
      '/projects/capabilities',
      {},
      reply({}, 404),
      ALL,
    ],
    ['a 403 response', '/projects', {}, reply({}, 403), []],
    [
      'the deletion of a project',
      '/projects/p1',
      { method: 'DELETE' },
      new Response(null, { status: 204 }),
      [...CHATS.slice(1), '/auth/me/preferences'],
    ],
    [
      'the user has left a project',
      '/projects/p1/membership',
      { method: 'DELETE' },
      reply({}),
      ALL,
    ],
    ['a failed deletion', '/projects/p1', { method: 'DELETE' }, reply({}, 500), ALL],
  ])(
    'deletes only the copies that are outdated after %s',
    async (_case, path, request, answer, remaining) => {
      saveCopies(...ALL);
      // Shows that even clearing an account stops at its own prefix. It is added last and
      // therefore expected last.
      texts.set(keyOf('/projects', 'bob'), '"of bob"');
      await fetchPath(path, answer, request);
      expect(listCopies()).toEqual([...remaining, 'of bob']);
    },
  );

  it('replaces the saved copies of changed data after a successful change', async () => {
    await fetchPath('/auth/me/preferences', reply({ theme: 'dark' }), { method: 'PUT' });
    await fetchPath('/projects/p1?local_view=true', reply({ id: 'p1' }), { method: 'PATCH' });
    expect(texts).toEqual(
      new Map([
        [keyOf('/auth/me/preferences'), '{"theme":"dark"}'],
        [keyOf('/projects/p1?local_view=true'), '{"id":"p1"}'],
      ]),
    );
  });
});

describe('saveOfflineProjectCopy', () => {
  const LIST = '/projects?local_view=true';
  // The device ID is null, because the window doesn't know it yet in these tests.
  const listKey = keyOf(LIST, 'ada', null);

  it('updates the project in the saved project list, even if an earlier request for the list completes later', async () => {
    texts.set(listKey, JSON.stringify([{ id: 'a' }, { id: 'b' }]));
    let finish = (_response: Response) => {};
    const answer = new Promise<Response>((resolve) => {
      finish = resolve;
    });
    // Not awaited, so the request has noted the write generation before the next line increases
    // it. Its late response is then discarded.
    const reading = fetchWithOfflineCache(LIST, {}, () => answer, { cache, deviceId: null });
    await saveOfflineProjectCopy({ id: 'a', path: '/new' }, [], cache);
    finish(reply([{ id: 'a' }]));
    await reading;
    // “a” is replaced at its old position and “b” is kept. The late response would have lost both
    // “b” and the new path.
    expect(JSON.parse(texts.get(listKey) ?? '')).toEqual([{ id: 'a', path: '/new' }, { id: 'b' }]);
    expect(texts.get(keyOf('/projects/a?local_view=true', 'ada', null))).toBe(
      '{"id":"a","path":"/new"}',
    );
  });

  it('throws an error if the copy could not be stored', async () => {
    // The write reports success without storing anything. Only reading the text back and comparing
    // it reveals the failure.
    const full = { ...cache, write: async () => {} };
    await expect(saveOfflineProjectCopy({ id: 'a' }, [], full)).rejects.toThrow(
      'The offline project copy could not be saved on this device.',
    );
  });
});
