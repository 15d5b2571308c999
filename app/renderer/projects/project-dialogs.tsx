import { useSyncExternalStore } from 'react';
import type { ProjectAdding } from './project-adding';
import { SetupEnvironmentModal } from './setup-environment-modal';
import { StartProjectModal } from './start-project-modal';

interface ProjectDialogsProps {
  adding: ProjectAdding;
  desktopSetupPending: boolean;
}

/** The questions on the way to a new project. */
export function ProjectDialogs({ adding, desktopSetupPending }: ProjectDialogsProps) {
  const question = useSyncExternalStore(adding.question.subscribe, adding.question.getSnapshot);
  const declineSetup = () => void adding.answerSetup(false);
  return (
    <>
      <StartProjectModal
        open={question?.kind === 'name'}
        desktopSetupPending={desktopSetupPending}
        onCancel={adding.cancel}
        onCreate={adding.createNew}
      />
      <SetupEnvironmentModal
        open={question?.kind === 'setup'}
        mode="setup"
        onClose={declineSetup}
        onCancel={declineSetup}
        onConfirm={() => void adding.answerSetup(true)}
      />
      <SetupEnvironmentModal
        open={question?.kind === 'missing-git'}
        mode="missing-git"
        onClose={adding.cancel}
        onCancel={() => void adding.openExistingFolder()}
        onConfirm={adding.startNewProject}
        onCreateRepository={() => void adding.createRepositoryHere()}
      />
    </>
  );
}
