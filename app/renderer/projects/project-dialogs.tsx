/*
 * Shows the dialogs of the add-project flow and lets the flow's current question decide which one
 * is open. The component subscribes to `addProjectFlow.question`, compares its `kind` with one
 * kind per dialog, and so opens one dialog at most. Buttons hand the user's choice back to methods
 * of the flow; nothing is decided or stored here.
 */
import { useSyncExternalStore } from 'react';
import { ConfirmDialog } from '../kit';
import { useLastNonNullValue } from '../kit/use-last-value';
import type { AddProjectFlow } from './add-project-flow';
import { SetupEnvironmentModal } from './setup-environment-modal';
import { StartProjectModal } from './start-project-modal';

interface AddProjectDialogsProps {
  /**
   * Several of its methods are passed on without a call, such as `cancel` and `createNew`, as are
   * `subscribe` and `getSnapshot`, so they must work without `this`.
   */
  addProjectFlow: AddProjectFlow;
  desktopSetupPending: boolean;
}

/** The dialogs for adding a project. */
export function AddProjectDialogs({ addProjectFlow, desktopSetupPending }: AddProjectDialogsProps) {
  // `getSnapshot` has to return the same object until the question changes; a new object per call
  // would make React render again and again.
  const question = useSyncExternalStore(
    addProjectFlow.question.subscribe,
    addProjectFlow.question.getSnapshot,
  );
  // The dialogs stay mounted while closed, and their texts are built on every render. Keeping the
  // last question of this kind stops the text from changing to “undefined” once the question is
  // gone.
  const failedSetup = useLastNonNullValue(question?.kind === 'late-setup' ? question : undefined);
  const movedQuestion = useLastNonNullValue(question?.kind === 'moved' ? question : undefined);
  // `folder` is read from the kept question, so the path and the repository lists also remain
  // while the dialog closes.
  const withoutGit = useLastNonNullValue(
    question?.kind === 'missing-git' ? question : undefined,
  )?.folder;
  // Closing and the cancel button differ in both setup modals: closing ends the flow, while the
  // button answers “no” to the setup or opens the folder selection again. For the home folder,
  // `onCreateRepository` is left out, which also removes the modal's third button.
  return (
    <>
      <StartProjectModal
        open={question?.kind === 'name'}
        triedName={question?.kind === 'name' ? question.tried : undefined}
        desktopSetupPending={desktopSetupPending}
        onCancel={addProjectFlow.cancel}
        onCreate={addProjectFlow.createNew}
      />
      <SetupEnvironmentModal
        open={question?.kind === 'setup'}
        mode="setup"
        onClose={addProjectFlow.cancel}
        onCancel={() => void addProjectFlow.answerSetup(false)}
        onConfirm={() => void addProjectFlow.answerSetup(true)}
      />
      <SetupEnvironmentModal
        open={question?.kind === 'missing-git'}
        mode="missing-git"
        onClose={addProjectFlow.cancel}
        onCancel={() => void addProjectFlow.openExistingFolder()}
        onConfirm={addProjectFlow.startNewProject}
        folder={withoutGit?.path}
        repositoryAround={withoutGit?.repositoryAround}
        repositoriesInside={withoutGit?.repositoriesInside}
        onOpenRepository={() => void addProjectFlow.openRepositoryAround()}
        onCreateRepository={
          withoutGit?.isHome ? undefined : () => void addProjectFlow.createRepositoryHere()
        }
      />
      <ConfirmDialog
        open={question?.kind === 'moved'}
        intent="primary"
        title={`Was ${movedQuestion?.project.name} moved here?`}
        description={`This looks like the project folder for ${movedQuestion?.project.name}, which was previously at ${movedQuestion?.folder.formerPlace}. Open ${movedQuestion?.project.name} to continue its chats in the new location.`}
        secondaryActionLabel="Add as a new project"
        onSecondaryAction={() => void addProjectFlow.addMovedAsNew()}
        confirmLabel={`Open ${movedQuestion?.project.name}`}
        onCancel={addProjectFlow.cancel}
        onConfirm={() => void addProjectFlow.openMovedProject()}
      />
      <ConfirmDialog
        open={question?.kind === 'taken-name'}
        intent="primary"
        title="A project with that name already exists in ~/vostrel-projects."
        description="Open the existing folder as a project, or choose another name."
        cancelLabel="Choose another name"
        confirmLabel="Open this folder"
        onCancel={addProjectFlow.chooseAnotherName}
        onConfirm={() => void addProjectFlow.openTakenFolder()}
      />
      <ConfirmDialog
        open={question?.kind === 'late-setup'}
        intent="primary"
        title="The project setup could not be started"
        description={`The project was added. ${failedSetup?.reason} You can ask an agent in any of the project’s chats to set it up.`}
        cancelLabel="Not Now"
        confirmLabel="Try again"
        onCancel={addProjectFlow.cancel}
        onConfirm={() => void addProjectFlow.retrySetup()}
      />
    </>
  );
}
