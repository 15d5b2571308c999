const LINE_NOTE = /\s*\((?:from line \d+|lines? \d+(?:\s*[-–]\s*\d+)?)\)$/i;
const FILES_WITHOUT_DOT: ReadonlySet<string> = new Set([
  'brewfile',
  'codeowners',
  'dockerfile',
  'gemfile',
  'justfile',
  'license',
  'makefile',
  'procfile',
  'rakefile',
  'readme',
  'taskfile',
  'vagrantfile',
]);

/**
 * Returns a normalized file path, so that different spellings of the same path are equal. Returns null if the text
 * names no file.
 */
export function normalizeToolFilePath(text: string | undefined): string | null {
  const path = text?.trim().replace(LINE_NOTE, '').replaceAll('\\', '/');
  if (!path || path.toLowerCase() === 'file') return null;
  const segments: string[] = [];
  for (const segment of path.split('/')) {
    if (segment === '' || segment === '.') continue;
    const lastSegment = segments.at(-1);
    if (segment === '..' && lastSegment !== undefined && lastSegment !== '..') segments.pop();
    else segments.push(segment);
  }
  const key = (path.startsWith('/') ? '/' : '') + segments.join('/');
  const name = segments.at(-1)?.toLowerCase() ?? '';
  const isFile = key.includes('/') || name.includes('.') || FILES_WITHOUT_DOT.has(name);
  return isFile ? key : null;
}
