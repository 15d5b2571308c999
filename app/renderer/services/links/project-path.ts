const SEPARATORS = /[/\\]+/;

/** Joins two paths with the separator that `base` uses. */
export function joinPath(base: string, relative: string): string {
  const separator = base.includes('\\') && !base.includes('/') ? '\\' : '/';
  const start = base.replace(/[/\\]+$/, '');
  const rest = relative.replace(/^[/\\]+/, '').replace(/[/\\]/g, separator);
  return `${start}${separator}${rest}`;
}

export const pathBaseName = (path: string): string => path.split(/[/\\]/).at(-1) || path;

/** Resolves `.` and `..` in a path. The result is always inside the project, because `..` has no effect at the top. */
function resolveDots(path: string): string {
  const segments: string[] = [];
  for (const part of path.split(SEPARATORS)) {
    if (part === '..') segments.pop();
    else if (part !== '' && part !== '.') segments.push(part);
  }
  return segments.join('/');
}

/** Returns the path of the file to which a link in a document of the project leads. */
export function resolveRelativeProjectPath(
  documentPath: string,
  linkPath: string,
  projectRoot?: string | null,
): string {
  const root = projectRoot?.replace(/\/$/, '');
  if (root && linkPath.startsWith(`${root}/`)) return resolveDots(linkPath.slice(root.length));
  if (linkPath.startsWith('/')) return resolveDots(linkPath);
  const folder = documentPath.replace(/[^/\\]*$/, '');
  return resolveDots(folder + linkPath);
}
