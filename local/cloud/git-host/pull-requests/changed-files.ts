/** A changed file in a pull request. The format is the same as on GitHub. */
export interface ChangedFile {
  filename: string;
  status: 'added' | 'modified' | 'removed' | 'renamed' | 'copied';
  additions: number;
  deletions: number;
  previous_filename?: string;
  /** The changes line by line. Missing for binary files and very large changes. */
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
  /**
   * Whether `git diff` lists the file twice, as deleted and as new. This happens if a file has become a symbolic link,
   * or the other way round.
   */
  isTwofold: boolean;
}

/** Parses the output of `git diff --raw --numstat -z`: first the status of all files, then their line counts. */
function readEntries(output: string): Entry[] {
  const fields = output.split('\0');
  const entries: Entry[] = [];
  let index = 0;
  while (fields[index]?.startsWith(':')) {
    const letter = fields[index]?.split(' ')[4]?.[0] ?? '';
    const hasTwoNames = letter === 'R' || letter === 'C';
    const [first = '', second = ''] = fields.slice(index + 1, index + 3);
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
    index += hasTwoNames ? 3 : 2;
  }
  for (const { file } of entries) {
    // For binary files, both counts are "-".
    const [additions, deletions] = (fields[index] ?? '').split('\t');
    file.additions = Number(additions) || 0;
    file.deletions = Number(deletions) || 0;
    index += file.previous_filename === undefined ? 1 : 3;
  }
  return entries;
}

/** Returns the changed lines from a file's section of `git diff`, without its header. */
function extractPatch(part: string): string | undefined {
  const start = part.search(/^@@ /m);
  return start < 0 ? undefined : part.slice(start).replace(/\n$/, '');
}

/**
 * Parses the output of `git diff --raw --numstat -z`. `diff` can contain the output of `git diff`, from which each
 * file gets its changed lines.
 */
export function parseChangedFiles(fileList: string, diff = ''): ChangedFile[] {
  const parts = diff.split(/^(?=diff --git )/m);
  let index = 0;
  return readEntries(fileList).map(({ file, isTwofold }) => {
    const ownParts = parts.slice(index, index + (isTwofold ? 2 : 1));
    index += ownParts.length;
    const patch = ownParts.map(extractPatch).filter(Boolean).join('\n');
    return patch ? { ...file, patch } : file;
  });
}
