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
   * Whether `git diff` lists the file twice, as deleted and as new. This happens if a file was replaced with a symbolic
   * link, or a symbolic link with a file.
   */
  isTwofold: boolean;
}

/** Parses the output of `git diff --raw --numstat -z`: first the status of all files, then their line counts. */
function readEntries(output: string): Entry[] {
  const fields = output.split('\0');
  let position = 0;
  const readField = () => fields[position++] ?? '';
  const entries: Entry[] = [];

  while (fields[position]?.startsWith(':')) {
    // The last word is the status, for example “R90” for a renamed file whose content is 90 % the same.
    const status = readField().split(' ').at(-1) ?? '';
    const letter = status.charAt(0);
    const hasPreviousName = letter === 'R' || letter === 'C';
    const previousName = hasPreviousName ? readField() : undefined;
    entries.push({
      file: {
        filename: readField(),
        status: STATUSES[letter] ?? 'modified',
        additions: 0,
        deletions: 0,
        ...(previousName !== undefined && { previous_filename: previousName }),
      },
      // The status "T" means that the file's type has changed, for example to a symbolic link. `git diff` lists such a
      // file twice.
      isTwofold: letter === 'T',
    });
  }

  for (const { file } of entries) {
    // For binary files, git prints “-” instead of the numbers of lines.
    const [additions, deletions] = readField().split('\t');
    file.additions = Number(additions) || 0;
    file.deletions = Number(deletions) || 0;
    // Skips the two names of a renamed or copied file, which are separate fields.
    if (file.previous_filename !== undefined) position += 2;
  }
  return entries;
}

/** Returns the changed lines from a file's section of `git diff`, without its header. */
function extractPatch(part: string): string | undefined {
  const start = part.search(/^@@ /m);
  return start < 0 ? undefined : part.slice(start).replace(/\n$/, '');
}

/**
 * Parses the output of `git diff --raw --numstat -z`. If `diff` contains the output of `git diff`, also adds the
 * changed lines to each file.
 */
export function parseChangedFiles(fileList: string, diff = ''): ChangedFile[] {
  const sections = diff.split(/^(?=diff --git )/m);
  return readEntries(fileList).map(({ file, isTwofold }) => {
    const sectionsOfFile = sections.splice(0, isTwofold ? 2 : 1);
    const patch = sectionsOfFile.map(extractPatch).filter(Boolean).join('\n');
    return patch ? { ...file, patch } : file;
  });
}
