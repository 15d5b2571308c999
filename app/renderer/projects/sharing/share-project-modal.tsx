import { useMemo } from 'react';
import { useLastShown } from '../../kit/use-last-shown';
import type { Project } from '../../services/cloud/projects/project';
import { InviteCollaboratorsModal } from './invite-collaborators-modal';
import { sharedProject } from './shared-project';

export interface ShareProjectModalProps {
  /** Null while the dialog is closed. */
  project: Project | null;
  onClose(): void;
  onMutated(): void;
}

/** A dialog that shows and changes who has access to a project. */
export function ShareProjectModal({ project, ...handlers }: ShareProjectModalProps) {
  const shown = useLastShown(project);
  const thing = useMemo(() => shown && sharedProject(shown), [shown]);
  if (!thing) return null;
  return (
    <InviteCollaboratorsModal key={shown?.id} open={project !== null} thing={thing} {...handlers} />
  );
}
