export interface LinkTarget {
  path: string;
  hash?: string;
}

const LINE_SUFFIX = /:(\d+)(?::(\d+))?$/;
const URL_SCHEME = /^[a-z][a-z0-9+.-]*:/i;
/** Matches links such as `index.html:12`, whose beginning looks like a URL scheme. */
const FILE_WITH_LINE = /^[^/:?#]+\.(?=[^/:?#.]*[a-z])[^/:?#.]*:\d+(?::\d+)?(?:[?#]|$)/i;

/**
 * Splits a link into path and fragment. A suffix such as `:12:5` becomes the fragment `L12C5` (line 12, column 5),
 * unless the link has a fragment of its own.
 */
export function parseLinkTarget(link: string): LinkTarget {
  const fragmentStart = link.indexOf('#');
  const address = fragmentStart === -1 ? link : link.slice(0, fragmentStart);
  const fragment = fragmentStart === -1 ? '' : link.slice(fragmentStart + 1);
  const [path = ''] = address.split('?', 1);
  const lineSuffix = LINE_SUFFIX.exec(path);
  if (!lineSuffix) return fragment ? { path, hash: fragment } : { path };
  const [suffix, line, column] = lineSuffix;
  const lineHash = column ? `L${line}C${column}` : `L${line}`;
  return { path: path.slice(0, -suffix.length), hash: fragment || lineHash };
}

/** Returns whether the link consists of a file name and a line number, without a folder. */
export const isFileNameWithLine = (link: string): boolean => FILE_WITH_LINE.test(link);

/** Returns whether the link leads to a file of the project. */
export const isRelativeLink = (link: string): boolean =>
  isFileNameWithLine(link) ||
  (link !== '' && !link.startsWith('#') && !link.startsWith('//') && !URL_SCHEME.test(link));

export const isMarkdownPath = (path: string): boolean => /\.(?:md|markdown)$/i.test(path);

export function linkTargetKind(link: string): 'markdown' | 'file' | null {
  if (!isRelativeLink(link)) return null;
  return isMarkdownPath(parseLinkTarget(link).path) ? 'markdown' : 'file';
}
