import { useMemo } from 'react';
import { useLastNonNullValue } from '../../kit/use-last-value';
import type { Project } from '../../services/cloud/projects/project';
import { InviteCollaboratorsModal } from './invite-collaborators-modal';
import { createProjectShareTarget } from './project-share-target';

export interface ShareProjectModalProps {
  /** Null while the dialog is closed. */
  project: Project | null;
  onClose(): void;
  onMutated(): void;
}

/** A dialog that shows and changes who has access to a project. */
export function ShareProjectModal({ project, ...handlers }: ShareProjectModalProps) {
  const shownProject = useLastNonNullValue(project);
  const shareTarget = useMemo(
    () => shownProject && createProjectShareTarget(shownProject),
    [shownProject],
  );
  if (!shareTarget) return null;
  return (
    <InviteCollaboratorsModal
      key={shownProject?.id}
      open={project !== null}
      target={shareTarget}
      {...handlers}
    />
  );
}
