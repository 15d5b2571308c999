import { type PausableWork, runWithoutPauses } from '../../../../../base/common/pausable-work';

const ESCAPED: Record<string, number> = { a: 7, b: 8, t: 9, n: 10, v: 11, f: 12, r: 13 };

/** The path as it is on the disk; between double quotes git escapes what is not plain text. */
function unquote(path: string): string {
  if (!/^".*"$/s.test(path)) return path;
  const parts = path.slice(1, -1).match(/\\[0-7]{3}|\\.|[^\\]+/gs) ?? [];
  const bytes = parts.map((part) => {
    if (!part.startsWith('\\')) return Buffer.from(part);
    const code = part.slice(1);
    const byte = code.length === 3 ? Number.parseInt(code, 8) : ESCAPED[code];
    return Buffer.from([byte ?? code.charCodeAt(0)]);
  });
  return Buffer.concat(bytes).toString();
}

export interface StatusRecord {
  kind: 'changed' | 'untracked' | 'conflicted';
  /** What a change has done to the file in the index, and then in the folder: a letter, or "." for nothing. */
  codes: string;
  path: string;
  /** Where it was moved from, whichever side has moved it. */
  oldPath?: string;
}

/** By how it begins: the kind of a record, and how many fields stand before its path. */
const RECORDS: Record<string, [StatusRecord['kind'], number]> = {
  '1 ': ['changed', 8],
  '2 ': ['changed', 9],
  '? ': ['untracked', 1],
  'u ': ['conflicted', 10],
};

/** What follows so many fields, with all its blanks. */
function afterFields(record: string, count: number): string {
  let start = 0;
  for (let field = 0; field < count; field += 1) {
    const blank = record.indexOf(' ', start);
    if (blank < 0) return '';
    start = blank + 1;
  }
  return record.slice(start);
}

interface StatusRecords {
  headers: Map<string, string>;
  files: StatusRecord[];
}

/** So many records are read at a stretch. */
const PIECE_RECORDS = 2000;

/** Reads the long form of `git status`, whose records end with a zero byte or with their line. */
export function* statusRecordsInPieces(output: string): PausableWork<StatusRecords> {
  const isLines = !output.includes('\0');
  const headers = new Map<string, string>();
  const files: StatusRecord[] = [];
  const records = output.split(isLines ? '\n' : '\0').values();
  let count = 0;
  for (const record of records) {
    if (++count % PIECE_RECORDS === 0) yield;
    const [, name, value = ''] = /^# (\S+)(.*)/s.exec(record) ?? [];
    if (name) headers.set(name, value.trim());
    const form = RECORDS[record.slice(0, 2)];
    if (!form) continue;
    const [kind, before] = form;
    const written = afterFields(record, before);
    const [path = '', oldPath] = isLines
      ? written.split('\t').map(unquote)
      : [written, record.startsWith('2') ? records.next().value : undefined];
    if (path) files.push({ kind, codes: record.slice(2, 4), path, oldPath });
  }
  return { headers, files };
}

export const parseStatusRecords = (output: string): StatusRecords =>
  runWithoutPauses(statusRecordsInPieces(output));
