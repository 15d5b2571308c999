import type Database from 'libsql';
import { getUnicodeVariantsForSearch } from '../../../base/common/search-pattern';
import { createPreparedStatementFactory } from '../statements';

/**
 * The maximum number of trigrams in a query. These are enough to exclude most messages, and more would only make the
 * query longer.
 */
const MAX_TRIGRAMS = 32;
const TRIGRAM_LENGTH = 3;
const GAPS = [...'\r\n\t*_~`[]'];
/**
 * The size of the first page, which is enough for most searches. Later pages are larger, so that fewer queries are
 * needed.
 */
const FIRST_PAGE = 100;
const PAGE = 1000;

export interface Message {
  /** The row number, which is higher for later messages. */
  place: number;
  conversation_id: string;
  user_message_id: string;
  assistant_message_id: string;
  prompt: string;
  answer: string | null;
  /** "delegation_completion" if the prompt is the result of a subagent. Null if a user has written the prompt. */
  actor_origin: string | null;
}

const quoted = (trigram: string) => `"${trigram.replaceAll('"', '""')}"`;

/**
 * Returns the lowercase forms in which the search index may contain a letter. For example, it may contain “σ” instead
 * of “ς”.
 */
const casesOf = (letter: string) =>
  new Set(
    [letter.toLowerCase(), letter.toUpperCase().toLowerCase()].map((text) => [...text][0] ?? ''),
  );

/**
 * Finds messages that may contain a text, newest first. The index knows which trigrams a message contains, but not
 * their order. So the caller still has to search the messages themselves.
 */
export function createMessageIndexSearch(database: Database.Database) {
  const { all } = createPreparedStatementFactory(database);
  const columns = `m.rowid AS place, conversation_id, user_message_id, assistant_message_id, prompt, answer,
     json_extract(record, '$.command.metadata.actor_origin') AS actor_origin`;
  // The plus sign in `+m.rowid` keeps SQLite from scanning the whole table.
  const readRunningTurns = all<Message>(
    `SELECT ${columns} FROM conversation_commands m
     WHERE state IN ('pending', 'processing') AND execution_sequence IS NOT NULL ORDER BY +m.rowid DESC`,
  );
  const readPage = all<Message>(
    `SELECT ${columns} FROM message_index JOIN conversation_commands m ON m.rowid = message_index.rowid
     WHERE message_index MATCH ? AND message_index.rowid < ?
       AND conversation_id NOT IN (SELECT value FROM json_each(?))
     ORDER BY message_index.rowid DESC LIMIT ?`,
  );
  const findTrigrams = all<{ term: string }>(
    'SELECT term FROM message_index_runs WHERE term >= ? AND term < ?',
  );

  /**
   * Returns all trigrams in the index that begin with the given letters, for searches with fewer than three letters.
   */
  function findTrigramsStartingWith(letters: string[]): string[] {
    let beginnings = [''];
    for (const letter of letters) {
      const forms = [...casesOf(letter)];
      beginnings = beginnings.flatMap((beginning) => forms.map((form) => beginning + form));
    }
    return beginnings.flatMap((beginning) =>
      findTrigrams(beginning, `${beginning}\u{10ffff}`).map((row) => row.term),
    );
  }

  /**
   * Returns every three-character sequence that counts as equal to this one in a search. For example, a space also
   * matches a line break or a Markdown character.
   */
  function listTrigramVariants([first = '', second = '', third = '']: string[]): string[] {
    if (first === ' ') return [' ', ...GAPS].map((gap) => gap + second + third);
    if (third === ' ') return [' ', ...GAPS].map((gap) => first + second + gap);
    if (second !== ' ') return [first + second + third];
    const others = GAPS.flatMap((gap) => [
      `${first} ${gap}`,
      ...findTrigramsStartingWith([first, gap]),
    ]);
    return [`${first} ${third}`, `${first}  `, ...others];
  }

  function listTrigrams(letters: string[]): string[][] {
    const trigrams: string[][] = [];
    for (let start = 0; start + TRIGRAM_LENGTH <= letters.length; start += 1) {
      trigrams.push(listTrigramVariants(letters.slice(start, start + TRIGRAM_LENGTH)));
    }
    return trigrams;
  }

  /** Creates the query for the index. Returns an empty text if no message in the index can match. */
  function createQuery(text: string): string {
    const partsBetweenMarks = text.split(/[*_~`[\]]+/).filter(Boolean);
    const parts = partsBetweenMarks.length > 0 ? partsBetweenMarks : [text];
    const lettersOfParts = parts.map((part) => [...part]);

    let trigrams = lettersOfParts.flatMap(listTrigrams).slice(0, MAX_TRIGRAMS);
    if (trigrams.length === 0) {
      const [longestPart = []] = lettersOfParts.toSorted((a, b) => b.length - a.length);
      trigrams = [findTrigramsStartingWith(longestPart)];
    }
    if (trigrams.some((variants) => variants.length === 0)) return '';
    return trigrams.map((variants) => `(${variants.map(quoted).join(' OR ')})`).join(' AND ');
  }

  return {
    /**
     * Yields the messages in pages. Each page is read only when it is needed, and contains no messages of the chats
     * that are in `skippedChats` at that moment.
     */
    *pages(text: string, skippedChats: ReadonlySet<string>): Generator<Message[]> {
      yield readRunningTurns();
      // Searches for all Unicode forms of the text, because the index contains texts in their original form.
      const queries = [...getUnicodeVariantsForSearch(text)].map(createQuery).filter(Boolean);
      const combinedQuery = queries.map((query) => `(${query})`).join(' OR ');
      if (combinedQuery === '') return;
      const readPageBefore = (place: number, length: number) =>
        readPage(combinedQuery, place, JSON.stringify([...skippedChats]), length);
      let page = readPageBefore(Number.MAX_SAFE_INTEGER, FIRST_PAGE);
      let lastMessage = page.at(-1);
      while (lastMessage) {
        yield page;
        page = readPageBefore(lastMessage.place, PAGE);
        lastMessage = page.at(-1);
      }
    },
  };
}
