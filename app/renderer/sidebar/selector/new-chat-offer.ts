import type { Project } from '../../services/cloud/projects/project';
import { canUseProjectHere, isOnHostDesktop } from '../../services/placement/can-use-project-here';

const localCheckoutRequiredLabel = 'Set up a local checkout first';

/** What a new chat in the project would be, or why there can be none. */
export function newChatOffer(project: Project | null): { label: string; isBlocked: boolean } {
  if (!project) return { label: 'Select a project first', isBlocked: false };
  if (!canUseProjectHere(project)) return { label: localCheckoutRequiredLabel, isBlocked: true };
  return {
    label: isOnHostDesktop(project) ? 'New chat on host desktop' : 'New chat inside this project',
    isBlocked: false,
  };
}
