import type { Project } from '../../services/cloud/projects/project';
import {
  canUseProjectHere,
  runsNewChatsOnHostComputer,
} from '../../services/placement/can-use-project-here';

const checkoutRequiredLabel = 'Set up a local checkout first';

/** Returns the label of the “New chat” button, and whether the button is disabled for this project. */
export function getNewChatButtonState(project: Project | null): {
  label: string;
  isBlocked: boolean;
} {
  if (!project) return { label: 'Select a project first', isBlocked: false };
  if (!canUseProjectHere(project)) return { label: checkoutRequiredLabel, isBlocked: true };
  return {
    label: runsNewChatsOnHostComputer(project)
      ? 'New chat on host desktop'
      : 'New chat inside this project',
    isBlocked: false,
  };
}
