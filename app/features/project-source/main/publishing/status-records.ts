import { type PausableWork, runSynchronously } from '../../../../../base/common/pausable-work';

const ESCAPED: Record<string, number> = { a: 7, b: 8, t: 9, n: 10, v: 11, f: 12, r: 13 };

/** Returns the actual path for one from git's output, in which special characters are quoted and escaped. */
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
  /** Two status codes: a letter or “.” (no change) for the index, and another one for the folder. */
  codes: string;
  path: string;
  /** The former path if the file was moved. */
  oldPath?: string;
}

/** The kind of a record and the number of fields before its path, by the record's first two characters. */
const RECORDS: Record<string, [StatusRecord['kind'], number]> = {
  '1 ': ['changed', 8],
  '2 ': ['changed', 9],
  '? ': ['untracked', 1],
  'u ': ['conflicted', 10],
};

/** Returns the text after the given number of fields. It may contain spaces. */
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

/** The number of records that are parsed before a pause. */
const PIECE_RECORDS = 2000;

/** Parses the output of `git status --porcelain=v2` in pieces. Its records end with NUL bytes or with line breaks. */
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
    const format = RECORDS[record.slice(0, 2)];
    if (!format) continue;
    const [kind, fieldsBefore] = format;
    const rest = afterFields(record, fieldsBefore);
    const [path = '', oldPath] = isLines
      ? rest.split('\t').map(unquote)
      : [rest, record.startsWith('2') ? records.next().value : undefined];
    if (path) files.push({ kind, codes: record.slice(2, 4), path, oldPath });
  }
  return { headers, files };
}

export const parseStatusRecords = (output: string): StatusRecords =>
  runSynchronously(statusRecordsInPieces(output));
