import { parseLinkTarget } from '../../services/links/link-target';
import { resolveRelativeProjectPath } from '../../services/links/project-path';
import { safeDecodeURIComponent } from '../../services/links/smart-link';

/** The project's file, and the place in it, that a link or picture in a text means. */
export function linkedProjectFile(link: string, documentBasePath: string, projectPath?: string) {
  const { path, hash } = parseLinkTarget(link);
  // A link writes "[id].ts" as "%5Bid%5D.ts".
  const linkPath = safeDecodeURIComponent(path);
  const resolved = resolveRelativeProjectPath(documentBasePath, linkPath, projectPath);
  // What ends with a slash is a folder.
  return { path: linkPath.endsWith('/') ? `${resolved}/` : resolved, hash };
}
