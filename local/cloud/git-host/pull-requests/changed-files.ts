/** One changed file, as the hosts of pull requests tell it. */
export interface ChangedFile {
  filename: string;
  status: 'added' | 'modified' | 'removed' | 'renamed' | 'copied';
  additions: number;
  deletions: number;
  previous_filename?: string;
  /** Its changes line by line; absent for what is no text. */
  patch?: string;
}

const STATUSES: Record<string, ChangedFile['status']> = {
  A: 'added',
  D: 'removed',
  R: 'renamed',
  C: 'copied',
};

interface Entry {
  file: ChangedFile;
  /** Git tells of a file that became a link, or the other way round, as one gone and one new. */
  isTwofold: boolean;
}

/** Reads what `git diff --raw --numstat -z` prints: first all statuses, then all line counts. */
function readEntries(output: string): Entry[] {
  const fields = output.split('\0');
  const entries: Entry[] = [];
  let place = 0;
  while (fields[place]?.startsWith(':')) {
    const letter = fields[place]?.split(' ')[4]?.[0] ?? '';
    const hasTwoNames = letter === 'R' || letter === 'C';
    const [first = '', second = ''] = fields.slice(place + 1, place + 3);
    entries.push({
      file: {
        filename: hasTwoNames ? second : first,
        status: STATUSES[letter] ?? 'modified',
        additions: 0,
        deletions: 0,
        ...(hasTwoNames && { previous_filename: first }),
      },
      isTwofold: letter === 'T',
    });
    place += hasTwoNames ? 3 : 2;
  }
  for (const { file } of entries) {
    // Files that are no text have "-" for both counts.
    const [additions, deletions] = (fields[place] ?? '').split('\t');
    file.additions = Number(additions) || 0;
    file.deletions = Number(deletions) || 0;
    place += file.previous_filename === undefined ? 1 : 3;
  }
  return entries;
}

/** A file's part of `git diff`, without the lines that name it. */
function patchIn(part: string): string | undefined {
  const start = part.search(/^@@ /m);
  return start < 0 ? undefined : part.slice(start).replace(/\n$/, '');
}

/** The files of `git diff --raw --numstat -z`, with their changes out of `git diff` where that is given. */
export function parseChangedFiles(list: string, changes = ''): ChangedFile[] {
  const parts = changes.split(/^(?=diff --git )/m);
  let place = 0;
  return readEntries(list).map(({ file, isTwofold }) => {
    const own = parts.slice(place, place + (isTwofold ? 2 : 1));
    place += own.length;
    const patch = own.map(patchIn).filter(Boolean).join('\n');
    return patch ? { ...file, patch } : file;
  });
}
