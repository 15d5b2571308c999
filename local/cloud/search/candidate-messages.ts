import type Database from 'libsql';
import { unicodeFormsOf } from '../../../base/common/search-pattern';
import { createStatements } from '../statements';

/** Enough to tell most messages apart; each further one only makes the question longer. */
const MOST_RUNS = 32;
const RUN = 3;
const GAPS = [...'\r\n\t*_~`[]'];
/** Most searches find enough at once; the others ask the index seldom, each time for more. */
const FIRST_PAGE = 100;
const PAGE = 1000;

export interface Message {
  /** Later ones have higher places. */
  place: number;
  conversation_id: string;
  user_message_id: string;
  assistant_message_id: string;
  prompt: string;
  answer: string | null;
  /** Null for what somebody wrote. */
  actor_origin: string | null;
}

const quoted = (run: string) => `"${run.replaceAll('"', '""')}"`;

/** What the index may have made of a letter, which it keeps in one case. */
const casesOf = (letter: string) =>
  new Set(
    [letter.toLowerCase(), letter.toUpperCase().toLowerCase()].map((text) => [...text][0] ?? ''),
  );

/**
 * The messages that may hold a text, newest first. The index knows the runs of three letters in a message,
 * not their places, so what it answers still has to be read.
 */
export function createCandidateMessageFinder(database: Database.Database) {
  const { all } = createStatements(database);
  const columns = `m.rowid AS place, conversation_id, user_message_id, assistant_message_id, prompt, answer,
     json_extract(record, '$.command.metadata.actor_origin') AS actor_origin`;
  // The index takes a message in when its turn ends. The plus sign has the few sorted here, where the
  // database would otherwise read all messages in their order.
  const underWay = all<Message>(
    `SELECT ${columns} FROM conversation_commands m
     WHERE state IN ('pending', 'processing') AND execution_sequence IS NOT NULL ORDER BY +m.rowid DESC`,
  );
  const readPage = all<Message>(
    `SELECT ${columns} FROM message_index JOIN conversation_commands m ON m.rowid = message_index.rowid
     WHERE message_index MATCH ? AND message_index.rowid < ? ORDER BY message_index.rowid DESC LIMIT ?`,
  );
  const runsBetween = all<{ term: string }>(
    'SELECT term FROM message_index_runs WHERE term >= ? AND term < ?',
  );

  /** A shorter text is looked up by all the runs that begin with it. */
  function runsFrom(letters: string[]): string[] {
    let beginnings = [''];
    for (const letter of letters) {
      const cases = [...casesOf(letter)];
      beginnings = beginnings.flatMap((beginning) => cases.map((one) => beginning + one));
    }
    return beginnings.flatMap((beginning) =>
      runsBetween(beginning, `${beginning}\u{10ffff}`).map((row) => row.term),
    );
  }

  /** Where a search has a blank, a text may have a line end, or marks beside it. */
  function runsLike([first = '', second = '', third = '']: string[]): string[] {
    if (first === ' ') return [' ', ...GAPS].map((gap) => gap + second + third);
    if (third === ' ') return [' ', ...GAPS].map((gap) => first + second + gap);
    if (second !== ' ') return [first + second + third];
    const others = GAPS.flatMap((gap) => [`${first} ${gap}`, ...runsFrom([first, gap])]);
    return [`${first} ${third}`, `${first}  `, ...others];
  }

  function questionFor(text: string): string {
    const parts = text.split(/[*_~`[\]]+/).filter(Boolean);
    const words = (parts.length > 0 ? parts : [text]).map((part) => [...part]);
    const runs = words.flatMap((letters) =>
      letters.slice(RUN - 1).map((_, n) => runsLike(letters.slice(n, n + RUN))),
    );
    const [longest = []] = words.toSorted((a, b) => b.length - a.length);
    const forms = runs.length > 0 ? runs.slice(0, MOST_RUNS) : [runsFrom(longest)];
    if (forms.some((some) => some.length === 0)) return '';
    return forms.map((some) => `(${some.map(quoted).join(' OR ')})`).join(' AND ');
  }

  return {
    /** Each page is read when it is asked for. */
    *pages(text: string): Generator<Message[]> {
      yield underWay();
      // The index knows each text as it stands.
      const questions = [...unicodeFormsOf(text)].map(questionFor).filter(Boolean);
      const question = questions.map((one) => `(${one})`).join(' OR ');
      if (question === '') return;
      let page = readPage(question, Number.MAX_SAFE_INTEGER, FIRST_PAGE);
      for (let last = page.at(-1); last; last = page.at(-1)) {
        yield page;
        page = readPage(question, last.place, PAGE);
      }
    },
  };
}
