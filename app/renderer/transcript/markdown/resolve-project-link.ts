import { parseLinkTarget } from '../../services/links/link-target';
import { resolveRelativeProjectPath } from '../../services/links/project-path';
import { safeDecodeURIComponent } from '../../services/links/smart-link';

/** Returns the path of the project file that a link or image refers to, and the link's hash. */
export function resolveProjectLink(link: string, documentBasePath: string, projectPath?: string) {
  const { path, hash } = parseLinkTarget(link);
  // Decodes names such as "%5Bid%5D.ts" for "[id].ts".
  const linkPath = safeDecodeURIComponent(path);
  const resolved = resolveRelativeProjectPath(documentBasePath, linkPath, projectPath);
  // Keeps the slash at the end, which marks a folder.
  return { path: linkPath.endsWith('/') ? `${resolved}/` : resolved, hash };
}
