import { type PausableWork, runWithoutPausing } from '../../../../../base/common/pausable-work';

const ESCAPED: Record<string, number> = { a: 7, b: 8, t: 9, n: 10, v: 11, f: 12, r: 13 };

/** Decodes a path from git's output, in which special characters may be quoted and escaped. */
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
  /** Two status codes, for the index and for the working tree. “.” means no change. */
  codes: string;
  path: string;
  /** The former path if the file was moved. */
  oldPath?: string;
}

interface RecordFormat {
  kind: StatusRecord['kind'];
  fieldsBeforePath: number;
}

/** Maps the first two characters of a record to the record's format. */
const RECORD_FORMATS: Record<string, RecordFormat> = {
  '1 ': { kind: 'changed', fieldsBeforePath: 8 },
  '2 ': { kind: 'changed', fieldsBeforePath: 9 },
  '? ': { kind: 'untracked', fieldsBeforePath: 1 },
  'u ': { kind: 'conflicted', fieldsBeforePath: 10 },
};

/** Returns the part of a record after the given number of fields. This part may contain spaces. */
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
const RECORDS_PER_PIECE = 2000;

/** Parses the output of `git status --porcelain=v2` in pieces. Its records end with NUL bytes or with line breaks. */
export function* statusRecordsInPieces(output: string): PausableWork<StatusRecords> {
  const hasLines = !output.includes('\0');
  const headers = new Map<string, string>();
  const files: StatusRecord[] = [];
  const records = output.split(hasLines ? '\n' : '\0').values();
  let count = 0;
  for (const record of records) {
    count += 1;
    if (count % RECORDS_PER_PIECE === 0) yield;
    const header = /^# (?<name>\S+)(?<value>.*)/s.exec(record)?.groups;
    if (header?.name) headers.set(header.name, header.value?.trim() ?? '');

    const format = RECORD_FORMATS[record.slice(0, 2)];
    if (!format) continue;
    let path = afterFields(record, format.fieldsBeforePath);
    let oldPath: string | undefined;
    if (hasLines) {
      [path = '', oldPath] = path.split('\t').map(unquote);
    } else if (record.startsWith('2')) {
      // The former path of a moved file is in the next record.
      oldPath = records.next().value;
    }
    if (path) files.push({ kind: format.kind, codes: record.slice(2, 4), path, oldPath });
  }
  return { headers, files };
}

export const parseGitStatusOutput = (output: string): StatusRecords =>
  runWithoutPausing(statusRecordsInPieces(output));
