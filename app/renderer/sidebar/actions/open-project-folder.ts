/*
 * Opens a project's folder through the platform service and shows failures as alerts.
 */
import { messageOf } from '../../../../base/common/message-of';
import type { Project } from '../../services/cloud/projects/project';
import { platformService } from '../../services/platform/platform-service';
import { showAlert } from '../../services/show-alert';

/** Shows the project's files in the system's file manager. */
export async function openProjectFolder({ path }: Project): Promise<void> {
  // A project without a path is ignored silently.
  if (!path) return;
  try {
    const answer = await platformService.openFinderAtPath(path);
    // A failure can arrive as an answer or as an exception, and both must reach the user.
    if (!answer.success) showAlert(answer.error);
  } catch (error) {
    console.error('Failed to open project folder:', error);
    showAlert(messageOf(error));
  }
}
