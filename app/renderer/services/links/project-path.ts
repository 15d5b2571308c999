const SEPARATORS = /[/\\]+/;

/** Joins with the separator that the base uses. */
export function joinPath(base: string, relative: string): string {
  const separator = base.includes('\\') && !base.includes('/') ? '\\' : '/';
  const start = base.replace(/[/\\]+$/, '');
  const rest = relative.replace(/^[/\\]+/, '').replace(/[/\\]/g, separator);
  return `${start}${separator}${rest}`;
}

export const pathBaseName = (path: string): string => path.split(/[/\\]/).at(-1) || path;

/** Nothing climbs above the project: at its root ".." stays there. */
function resolveDots(path: string): string {
  const kept: string[] = [];
  for (const part of path.split(SEPARATORS)) {
    if (part === '..') kept.pop();
    else if (part !== '' && part !== '.') kept.push(part);
  }
  return kept.join('/');
}

/** The project's file that a link in one of its documents means. */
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
