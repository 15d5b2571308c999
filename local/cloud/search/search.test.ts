/*
 * Tests the chat search through its HTTP route, on a database filled with prepared chats. All
 * tests share one service and two signed-in users, so a test that creates a chat deletes it at its
 * end. New messages take the whole path: a command is posted, a connected runtime receives the
 * turn and reports an answer, and the test waits until the turn is stored.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'libsql';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import {
  connectRuntimeToTestService,
  startTestService,
  type TestCaller,
  type TestService,
} from '../test-service';

const CHATS = readFileSync(join(import.meta.dirname, '../tables/earlier-build.sql'), 'utf8');
/**
 * Copies the command `first` once for each number from 10 to 500. These 491 messages are more than
 * the first page of 100 that the index search reads.
 */
const MORE_TEA = `
  WITH RECURSIVE n (n) AS (SELECT 10 UNION ALL SELECT n + 1 FROM n WHERE n < 500)
  INSERT INTO conversation_commands SELECT conversation_id, 'tea-' || n, n, n, state, published, NULL,
    'asked-' || n, 'answered-' || n, 'More tea', answer, record, snapshot
  FROM n, conversation_commands WHERE command_id = 'first'`;

let service: TestService;
let host: TestCaller;
let guest: TestCaller;

beforeAll(async () => {
  service = await startTestService((folder) => {
    const database = new Database(join(folder, 'cloud.db'));
    database.exec(CHATS);
    // Must run after `CHATS`, because without the command `first` there would be nothing to copy.
    database.exec(MORE_TEA);
    database.close();
  });
  host = await service.signIn('host');
  guest = await service.signIn('collaborator');
});
afterAll(() => service.close());

interface Hit {
  conversation_id: string;
  title: string;
  match: { kind: string; snippet: string | null; highlights: unknown[] };
}

const search = async (caller: TestCaller, query: string) =>
  (await caller.json<{ results: Hit[] }>('POST', '/chat/search', { query })).results;
/**
 * Uses the title if a hit has no snippet, so the expected lists can mix titles and messages.
 */
const texts = (hits: Hit[]) => hits.map(({ title, match }) => match.snippet ?? title);

describe('the search', () => {
  it('finds parts of words in titles and messages, ignoring case', async () => {
    // “ß” doesn't count as “ss”, so `GRÖSSERE` finds nothing. Quotation marks and `OR` are
    // searched as plain text, and a null character counts as a space. `ВА` is shorter than a
    // trigram.
    const cases = [
      [' übersicht ', ['Wie groß ist die Übersicht?', 'Wie groß ist die Übersicht?']],
      ['GRÖSSERE', []],
      ['GRÖßER', ['Größere Schrift']],
      ['ПЕТРО', ['Нина Петрова']],
      ['ВА', ['Нина Петрова']],
      ['r m', ['Name the harbour master']],
      ['100%_', []],
      ['"harbour" OR', []],
      ['harbour\0master', ['Name the harbour master']],
    ] as const;
    for (const [query, found] of cases) {
      // Compares the query too, so that a failure shows which case it belongs to.
      expect([query, texts(await search(host, query))]).toEqual([query, found]);
    }
    const [title, message] = await search(host, 'übersicht');
    expect(title?.match).toMatchObject({ kind: 'title', highlights: [] });
    // “Übersicht” begins after 17 characters and has 9, so the end, 26, is exclusive.
    expect(message?.match).toMatchObject({ kind: 'message', highlights: [{ start: 17, end: 26 }] });
    // One character is too short and 257 are too long, while the two of `ВА` above are accepted.
    for (const query of ['q', 'q'.repeat(257)]) {
      expect((await host.request('POST', '/chat/search', { query })).status).toBe(422);
    }
  });

  it('returns at most two messages of each chat, and only chats that the user can see', async () => {
    // Two of the many copies are returned, and they don't crowd out the other chat. The guest
    // can't see the chat with the copies.
    expect(texts(await search(host, 'tea'))).toEqual(['More tea', 'More tea', 'Ask for tea']);
    expect(texts(await search(guest, 'tea'))).toEqual(['Ask for tea']);
  });

  it('finds text with full-width or decomposed Unicode characters', async () => {
    const { id } = await host.json<{ id: string }>('POST', '/chat/conversations', {});
    await host.json('PATCH', `/chat/conversations/${id}`, { title: 'Names' });
    const said = ['ガイド.pdf を読む', '설정을 저장해', 'ＡＢＣ１２３の箱', 'ｶﾞｲﾄﾞの箱'];
    const runtime = await connectRuntimeToTestService(service, host, 'runtime-of-names');
    for (const [place, text] of said.entries()) {
      // Sends the text decomposed, so that composed queries have to match a different sequence of
      // characters.
      await host.json('POST', `/agents/conversation-actors/${id}/commands`, {
        command: { command_id: `name-${place}`, kind: 'send', content: text.normalize('NFD') },
      });
      await runtime.next('turn.start');
      runtime.report(id, `name-${place}`, 1, 'completed', 'Done');
      await runtime.next('turn.stored');
    }
    runtime.close();
    // The numbers are positions in `said`, newest message first. For example, `の箱` is in the texts
    // 3 and 2, and `ガイド` also finds the half-width form in text 3.
    for (const [query, places] of [
      ['ガイド', [3, 0]],
      ['ガイド'.normalize('NFD'), [3, 0]],
      ['ガイ', [3, 0]],
      ['설정', [1]],
      ['저장해', [1]],
      ['abc123', [2]],
      ['の箱', [3, 2]],
    ] as const) {
      // Composes the snippets again for the comparison. NFC keeps full-width and half-width
      // characters, which NFKC would replace.
      const foundTexts = texts(await search(host, query)).map((text) => text.normalize('NFC'));
      expect([query, ...foundTexts]).toEqual([query, ...places.map((place) => said[place])]);
    }
    await host.json('DELETE', `/chat/conversations/${id}`);
  });

  it('finds messages from the moment they are written until their chat is deleted', async () => {
    const { id } = await host.json<{ id: string }>('POST', '/chat/conversations', {});
    await host.json('PATCH', `/chat/conversations/${id}`, { title: 'Animals' });
    const runtime = await connectRuntimeToTestService(service, host, 'runtime-of-desk');
    await host.json('POST', `/agents/conversation-actors/${id}/commands`, {
      command: {
        command_id: 'animal',
        kind: 'send',
        content: 'Run `npm zoo` **before\nyou** [go](a.md) to_do',
      },
    });
    await runtime.next('turn.start');
    // This turn is still streaming, but its partial answer must already be found.
    runtime.report(id, 'animal', 1, 'streaming', 'A quok');
    await runtime.next('turn.stored');
    expect(texts(await search(host, 'quok'))).toEqual(['A quok']);
    runtime.report(id, 'animal', 2, 'completed', 'A quokka');
    await runtime.next('turn.stored');
    runtime.close();
    // Only the completed answer contains “ka”, so this fails if the search still uses the partial
    // text.
    expect(texts(await search(host, 'KA'))).toEqual(['A quokka']);
    for (const query of [
      'run npm zoo',
      'ZOO before you go',
      '`npm` zoo',
      'u g',
      'to_do',
      'e\u00a0you',
    ]) {
      // The snippet has no Markdown marks or link target, and a space instead of the line break,
      // but keeps the underscore in `to_do`. The query `u g` matches across the marks between
      // “you” and “go”.
      expect(texts(await search(host, query)), query).toEqual(['Run npm zoo before you go to_do']);
    }
    await host.json('DELETE', `/chat/conversations/${id}`);
    expect(await search(host, 'quokka')).toEqual([]);
  });
});
