import { useSyncExternalStore } from 'react';
import { ConfirmDialog } from '../kit';
import { useLastNonNullValue } from '../kit/use-last-value';
import type { AddProjectFlow } from './add-project-flow';
import { SetupEnvironmentModal } from './setup-environment-modal';
import { StartProjectModal } from './start-project-modal';

interface ProjectDialogsProps {
  adding: AddProjectFlow;
  desktopSetupPending: boolean;
}

/** The dialogs for adding a project. */
export function ProjectDialogs({ adding, desktopSetupPending }: ProjectDialogsProps) {
  const question = useSyncExternalStore(adding.question.subscribe, adding.question.getSnapshot);
  const failedSetup = useLastNonNullValue(question?.kind === 'late-setup' ? question : undefined);
  const movedQuestion = useLastNonNullValue(question?.kind === 'moved' ? question : undefined);
  const withoutGit = useLastNonNullValue(
    question?.kind === 'missing-git' ? question : undefined,
  )?.folder;
  return (
    <>
      <StartProjectModal
        open={question?.kind === 'name'}
        triedName={question?.kind === 'name' ? question.tried : undefined}
        desktopSetupPending={desktopSetupPending}
        onCancel={adding.cancel}
        onCreate={adding.createNew}
      />
      <SetupEnvironmentModal
        open={question?.kind === 'setup'}
        mode="setup"
        onClose={adding.cancel}
        onCancel={() => void adding.answerSetup(false)}
        onConfirm={() => void adding.answerSetup(true)}
      />
      <SetupEnvironmentModal
        open={question?.kind === 'missing-git'}
        mode="missing-git"
        onClose={adding.cancel}
        onCancel={() => void adding.openExistingFolder()}
        onConfirm={adding.startNewProject}
        folder={withoutGit?.path}
        repositoryAround={withoutGit?.repositoryAround}
        repositoriesInside={withoutGit?.repositoriesInside}
        onOpenRepository={() => void adding.openRepositoryAround()}
        onCreateRepository={
          withoutGit?.isHome ? undefined : () => void adding.createRepositoryHere()
        }
      />
      <ConfirmDialog
        open={question?.kind === 'moved'}
        intent="primary"
        title={`Was ${movedQuestion?.project.name} moved here?`}
        description={`The folder that you chose seems to be this project’s folder, which was at ${movedQuestion?.folder.formerPlace} before. Open ${movedQuestion?.project.name} to continue its chats in the new location.`}
        secondaryActionLabel="Add as a new project"
        onSecondaryAction={() => void adding.addMovedAsNew()}
        confirmLabel={`Open ${movedQuestion?.project.name}`}
        onCancel={adding.cancel}
        onConfirm={() => void adding.openMovedProject()}
      />
      <ConfirmDialog
        open={question?.kind === 'taken-name'}
        intent="primary"
        title="A project with that name already exists in ~/vostrel-projects."
        description="Open the existing folder as a project, or choose another name."
        cancelLabel="Choose another name"
        confirmLabel="Open this folder"
        onCancel={adding.chooseAnotherName}
        onConfirm={() => void adding.openTakenFolder()}
      />
      <ConfirmDialog
        open={question?.kind === 'late-setup'}
        intent="primary"
        title="The setup chat wasn’t started"
        description={`The project was added. ${failedSetup?.reason} You can also ask an agent to set up the project in any of its chats.`}
        cancelLabel="Not Now"
        confirmLabel="Try again"
        onCancel={adding.cancel}
        onConfirm={() => void adding.retrySetup()}
      />
    </>
  );
}
