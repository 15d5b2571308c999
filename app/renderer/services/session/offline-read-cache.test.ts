import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { authSession } from './auth-session';
import { offlineAccountPrefix, offlineCacheKey } from './offline-cache-key';
import {
  fetchWithOfflineCache,
  saveOfflineProjectCopy,
  writeOfflineProjection,
} from './offline-read-cache';
import type { OfflineReadCache } from './read-store';
import { SIGNED_OUT, snapshotOf, stubBridge } from './session-fixture';
import { API_BASE_URL } from './window-settings';

const service = vi.hoisted(() => ({
  get address() {
    return 'https://api.vostrel.test';
  },
}));
vi.mock('./window-settings', () => ({
  get API_BASE_URL() {
    return service.address;
  },
}));

const PROJECTION = '/agents/conversation-actors/c1/projection';

const texts = new Map<string, string>();
const cache: OfflineReadCache = {
  read: async (key) => texts.get(key),
  write: async (key, text) => {
    texts.set(key, text);
  },
  writeList: async (key, items) => {
    texts.set(key, items.join());
  },
  remove: async (prefix) => {
    for (const key of Array.from(texts.keys())) if (key.startsWith(prefix)) texts.delete(key);
  },
};

const keyOf = (path: string, userId = 'ada', deviceId: string | null = 'device-1') =>
  offlineCacheKey(offlineAccountPrefix(API_BASE_URL, userId), path, deviceId);
const keep = (...paths: string[]) => {
  for (const path of paths) texts.set(keyOf(path), `"${path}"`);
};
const kept = () => [...texts.values()].map((text) => JSON.parse(text));

type Answer = Response | Error | (() => Promise<Response>);
const reply = (body: unknown, status = 200) => new Response(JSON.stringify(body), { status });

async function load(path: string, answer: Answer, request: object = {}) {
  const send = async () => {
    if (answer instanceof Error) throw answer;
    return typeof answer === 'function' ? answer() : answer;
  };
  const response = await fetchWithOfflineCache(path, request, send, {
    cache,
    deviceId: 'device-1',
  });
  const isSaved = response.headers.get('X-Vostrel-Offline') === '1';
  return { status: response.status, isSaved, body: await response.json().catch(() => null) };
}

const goOffline = () => vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);

beforeEach(() => {
  texts.clear();
  stubBridge();
  authSession.applyDesktopSessionSnapshot(snapshotOf());
});

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

describe('a read', () => {
  it('is saved, and answers while the service cannot', async () => {
    await load('/projects', reply(['a']));
    const saved = { status: 200, isSaved: true, body: ['a'] };
    expect(await load('/projects', new TypeError('Failed to fetch'))).toEqual(saved);
    for (const status of [408, 429, 500, 503]) {
      expect(await load('/projects', reply({}, status))).toEqual(saved);
    }
    expect(await load('/projects', new Response('<html>'))).toEqual(saved);
    goOffline();
    expect(await load('/projects', new Error('must not be asked'))).toEqual(saved);
  });

  it('says what to do when nothing is saved', async () => {
    goOffline();
    await expect(load('/projects', reply([]))).rejects.toThrow(
      'This data is not saved on this device. Connect to the internet to load it.',
    );
  });

  it('reaches a service on this computer without a network', async () => {
    vi.spyOn(service, 'address', 'get').mockReturnValue('http://127.0.0.1:24000');
    goOffline();
    expect(await load('/projects', reply(['a']))).toMatchObject({ isSaved: false, body: ['a'] });
  });

  it('ends in time', async () => {
    vi.useFakeTimers();
    const endless = () => new Promise<Response>(() => {});
    const loading = expect(load('/chat/sidebar', endless)).rejects.toThrow('Cloud read timed out.');
    await vi.advanceTimersByTimeAsync(5000);
    await loading;
  });

  it('that must be fresh never takes a saved copy', async () => {
    await load('/projects', reply(['a']));
    goOffline();
    const fresh = { requireFresh: true };
    await expect(load('/projects', new Error('offline'), fresh)).rejects.toThrow('offline');
    expect((await load('/projects', reply({}, 503), fresh)).status).toBe(503);
  });

  it('neither saves nor answers over a change of account', async () => {
    keep('/projects');
    const switching = async () => {
      authSession.applyDesktopSessionSnapshot(snapshotOf({ user: { id: 'bob' } }));
      return reply(['of ada']);
    };
    await expect(load('/projects', switching)).rejects.toThrow(
      'Account changed during cloud read.',
    );
    expect(kept()).toEqual(['/projects']);
    await expect(load('/projects', new Error('offline'))).rejects.toThrow('offline');
  });

  it.each([
    [
      'without a session',
      '/projects',
      () => authSession.applyDesktopSessionSnapshot(snapshotOf(SIGNED_OUT)),
    ],
    ['outside the application', '/projects', () => vi.unstubAllGlobals()],
    ['of other paths', '/billing', () => {}],
    ['of a projection', PROJECTION, () => {}],
  ])('%s saves nothing', async (_case, path, prepare) => {
    prepare();
    await load(path, reply({}));
    expect(kept()).toEqual([]);
  });

  it('drops a damaged copy', async () => {
    texts.set(keyOf('/projects'), '{"cut');
    await expect(load('/projects', new Error('offline'))).rejects.toThrow('offline');
    expect(texts.size).toBe(0);
  });
});

describe('a saved projection', () => {
  it('answers every length, also from the key of earlier versions', async () => {
    const offline = new Error('offline');
    texts.set(`${keyOf(PROJECTION)}?limit=50`, '"old"');
    expect((await load(`${PROJECTION}?limit=5`, offline)).body).toBe('old');
    writeOfflineProjection('ada', 'c1', ['"new"'], cache);
    writeOfflineProjection('bob', 'c1', ['"not his"'], cache);
    expect((await load(`${PROJECTION}?limit=5`, offline)).body).toBe('new');
    await expect(load(`${PROJECTION}?expected_revision=3`, offline)).rejects.toThrow('offline');
  });
});

describe('what a change makes stale', () => {
  const CHATS = [
    '/chat/conversations?page=1',
    '/chat/conversations/c1',
    '/chat/conversations/c1/messages',
    PROJECTION,
  ];
  const PROJECTS = ['/projects', '/projects/p1?local_view=true', '/projects?local_view=true'];
  const ALL = ['/chat/sidebar?x=1', ...CHATS, ...PROJECTS, '/auth/me/preferences'];

  it.each<[string, string, object, Response, string[]]>([
    [
      'a conversation that is gone',
      '/chat/conversations/c1',
      {},
      reply({}, 404),
      [...PROJECTS, '/auth/me/preferences'],
    ],
    [
      'a question that an older service does not know',
      '/projects/capabilities',
      {},
      reply({}, 404),
      ALL,
    ],
    ['a refused read', '/projects', {}, reply({}, 403), []],
    [
      'a deleted project',
      '/projects/p1',
      { method: 'DELETE' },
      new Response(null, { status: 204 }),
      [...CHATS.slice(1), '/auth/me/preferences'],
    ],
    ['a left project', '/projects/p1/membership', { method: 'DELETE' }, reply({}), ALL],
    ['a failed deletion', '/projects/p1', { method: 'DELETE' }, reply({}, 500), ALL],
  ])('%s', async (_case, path, request, answer, left) => {
    keep(...ALL);
    texts.set(keyOf('/projects', 'bob'), '"of bob"');
    await load(path, answer, request);
    expect(kept()).toEqual([...left, 'of bob']);
  });

  it('a saved record takes the new state', async () => {
    await load('/auth/me/preferences', reply({ theme: 'dark' }), { method: 'PUT' });
    await load('/projects/p1?local_view=true', reply({ id: 'p1' }), { method: 'PATCH' });
    expect(texts).toEqual(
      new Map([
        [keyOf('/auth/me/preferences'), '{"theme":"dark"}'],
        [keyOf('/projects/p1?local_view=true'), '{"id":"p1"}'],
      ]),
    );
  });
});

describe('the copy of a project', () => {
  // No request has told the device's id here.
  const LIST = '/projects?local_view=true';
  const listKey = keyOf(LIST, 'ada', null);

  it('takes its place in the list and stands over an older read', async () => {
    texts.set(listKey, JSON.stringify([{ id: 'a' }, { id: 'b' }]));
    let finish = (_response: Response) => {};
    const answer = new Promise<Response>((resolve) => {
      finish = resolve;
    });
    const reading = fetchWithOfflineCache(LIST, {}, () => answer, { cache, deviceId: null });
    await saveOfflineProjectCopy({ id: 'a', path: '/new' }, [], cache);
    finish(reply([{ id: 'a' }]));
    await reading;
    expect(JSON.parse(texts.get(listKey) ?? '')).toEqual([{ id: 'a', path: '/new' }, { id: 'b' }]);
    expect(texts.get(keyOf('/projects/a?local_view=true', 'ada', null))).toBe(
      '{"id":"a","path":"/new"}',
    );
  });

  it('tells when the device did not keep it', async () => {
    const full = { ...cache, write: async () => {} };
    await expect(saveOfflineProjectCopy({ id: 'a' }, [], full)).rejects.toThrow(
      'The offline project copy could not be saved on this device.',
    );
  });
});
