import type { ProjectSurface } from '../placement/project-surface';
import type { PlatformService } from '../platform/platform-service';
import { joinPath } from './project-path';

export const FOLDER_ELSEWHERE = 'This folder is on another computer. It can only be opened there.';

type Platform = Pick<PlatformService, 'statFile' | 'openFinderAtPath'>;
type ProjectLocation = Pick<ProjectSurface, 'projectPath' | 'remoteConversationId'>;

/**
 * Opens the link's target in the file manager if it is a folder, and returns whether it is one. If the folder is on
 * another computer, reports an error instead.
 */
export async function openLinkedFolder(
  platform: Platform,
  { projectPath, remoteConversationId }: ProjectLocation,
  path: string,
  onError: (message: string) => void,
): Promise<boolean> {
  const localPath = remoteConversationId ? null : joinPath(projectPath ?? '', path);
  let isFolder = path.endsWith('/');
  if (!isFolder && localPath) {
    const result = await platform.statFile(localPath).catch((error) => error);
    // For a folder, `statFile` fails with this code.
    isFolder = result.code === 'EISDIR';
  }
  if (!isFolder) return false;

  if (localPath) {
    const response = await platform.openFinderAtPath(localPath);
    if (!response.success) onError(response.error);
  } else {
    onError(FOLDER_ELSEWHERE);
  }
  return true;
}
